import { watch } from 'vue'
import { useEditorSession } from './useEditorSession'

/** While a session has ended the cloud refuses everything. What lists something from it asks again afterwards. */
export function onSessionRenewed(askAgain: () => unknown): void {
  watch(useEditorSession().sessionEpoch, () => void askAgain())
}
