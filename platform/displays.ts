/*
 * Asks the browser, over the session of a page, for its screens and reshapes each one into a
 * `Display`, one for one and in the order they came.
 */
import type { Session } from './protocol'
import type { Display } from './types'

interface ScreenInfo {
  id: string
  label: string
  left: number
  top: number
  width: number
  height: number
  /**
   * The avail values leave out what system bars take up; they become `workArea`, while the plain
   * ones become `bounds`.
   */
  availLeft: number
  availTop: number
  availWidth: number
  availHeight: number
  devicePixelRatio: number
  isPrimary: boolean
}

/** The displays of this machine, as any page of the browser sees them. */
export async function listDisplays(page: Session): Promise<Display[]> {
  const { screenInfos } = await page.send<{ screenInfos: ScreenInfo[] }>('Emulation.getScreenInfos')
  return screenInfos.map(info => ({
    id: info.id,
    label: info.label,
    bounds: { x: info.left, y: info.top, width: info.width, height: info.height },
    workArea: { x: info.availLeft, y: info.availTop, width: info.availWidth, height: info.availHeight },
    scaleFactor: info.devicePixelRatio,
    primary: info.isPrimary,
  }))
}
