import { ref } from 'vue'

const accountOpen = ref(false)
const accountTab = ref('profile')
const connectionsOpen = ref(false)
const connectionsTab = ref('assistant')
const storageOpen = ref(false)
const storageTab = ref('cloud')
const aboutOpen = ref(false)
const filesRequested = ref(0)

/** Opens the dialogs that belong to no single screen; the app root shows them. One state for the whole page. */
export function useAppDialogs() {
  return {
    accountOpen,
    accountTab,
    connectionsOpen,
    connectionsTab,
    storageOpen,
    storageTab,
    aboutOpen,
    /** Each increase asks the home screen for its cloud files. */
    filesRequested,
    // A dialog reads its tab when it opens, so the tab comes first.
    openAccount(tab = 'profile') {
      accountTab.value = tab
      accountOpen.value = true
    },
    openConnections(tab = 'assistant') {
      connectionsTab.value = tab
      connectionsOpen.value = true
    },
    openStorage(tab = 'cloud') {
      storageTab.value = tab
      storageOpen.value = true
    },
    openAbout: () => void (aboutOpen.value = true),
    requestFiles: () => void filesRequested.value++,
  }
}
