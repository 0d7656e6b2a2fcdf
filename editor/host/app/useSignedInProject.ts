import { watch, type Ref } from 'vue'
import { forgetDownloads } from '../../files/flows/useDownloads'
import { emptyClipboard } from '../../model/store/clipboard'
import { beforeSignOut, useEditorAuth } from '../../services/accountSession'
import { currentEditorShell } from '../../services/editorShell'
import { placeKey } from '../../services/project/keptKeys'
import { useProjectLibrary } from '../../services/project/library/useProjectLibrary'
import { useEditorSession } from '../../services/project/useEditorSession'

/** The open project and copied clips belong to the person and the workspace that are signed in, and go with them. */
export function useSignedInProject(signsIn: boolean, isReady: Readonly<Ref<boolean>>): void {
  const session = useEditorSession()
  const { step, reauth, activeOrgId } = useEditorAuth()

  beforeSignOut(() => session.leave())
  watch(isReady, () => {
    if (signsIn && !isReady.value) void session.forget()
  })

  let lastPlace = ''
  watch(activeOrgId, orgId => {
    if (!orgId) return // signed out for a moment, or for good
    if (!session.belongsHere(orgId)) void session.forget()
    const place = placeKey(orgId)
    if (place !== lastPlace) {
      emptyClipboard()
      forgetDownloads()
    }
    lastPlace = place
  })

  watch(reauth, renewal => {
    if (renewal) return
    useProjectLibrary().error.value = '' // what was refused meanwhile says that somebody has to sign in
    if (step.value !== 'ready') return
    session.noteSessionRenewed()
    const orgId = currentEditorShell()?.connection.orgId
    if (session.open.value && orgId) void session.flushSave(orgId)
  })

  watch(
    () => (session.open.value ? session.projectName.value : null),
    name => currentEditorShell()?.setOpenProject?.(name || null),
    { immediate: true },
  )
}
