import { cdp } from 'vitest/browser'

interface Point {
  x: number
  y: number
}

interface Held {
  button?: 'left' | 'right'
  shift?: boolean
}

/** The test page sits in a frame of the runner's page, and the browser's mouse counts from that. */
function inWindow({ x, y }: Point): Point {
  const frame = window.frameElement
  if (!frame) return { x, y }
  const box = frame.getBoundingClientRect()
  const scale = box.width / frame.clientWidth
  return { x: box.left + x * scale, y: box.top + y * scale }
}

type MouseEventType = 'mouseMoved' | 'mousePressed' | 'mouseReleased'

function send(type: MouseEventType, point: Point, { button = 'left', shift }: Held, pressed: boolean) {
  return cdp().send('Input.dispatchMouseEvent', {
    type,
    ...inWindow(point),
    button,
    buttons: pressed ? (button === 'left' ? 1 : 2) : 0,
    clickCount: 1,
    modifiers: shift ? 8 : 0,
  })
}

/** The browser's own mouse, pressed at a point and moved over others; `release` lets go. */
export async function press(from: Point, held: Held = {}) {
  let at = from
  await send('mouseMoved', from, held, false)
  await send('mousePressed', from, held, true)
  return {
    async moveBy(dx: number, dy: number, keys: Held = held) {
      at = { x: from.x + dx, y: from.y + dy }
      await send('mouseMoved', at, { ...held, ...keys }, true)
    },
    release: () => send('mouseReleased', at, held, false),
  }
}

export async function dragBy(from: Point, dx: number, dy: number, held: Held = {}) {
  const mouse = await press(from, held)
  await mouse.moveBy(dx / 2, dy / 2)
  await mouse.moveBy(dx, dy)
  await mouse.release()
}

export function centreOf(element: Element): Point {
  const box = element.getBoundingClientRect()
  return { x: box.left + box.width / 2, y: box.top + box.height / 2 }
}
