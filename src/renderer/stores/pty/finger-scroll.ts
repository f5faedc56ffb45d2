import type { Terminal } from '@xterm/xterm'

/** After a flick, the text moves on with a little less speed in each frame, as in the browser's own lists. */
const SPEED_LEFT = 0.95
/** In pixels per millisecond. */
const LOWEST_SPEED = 0.05
/** A finger that rests this long before it is lifted does not flick. */
const REST_MS = 50

/** Lets a finger scroll, since the emulator only knows the wheel. */
export function scrollByFinger(terminal: Terminal): void {
  const element = terminal.element!
  const screen = element.querySelector('.xterm-screen')!
  // The browser takes all other movements for itself.
  element.style.touchAction = 'pinch-zoom'
  let last: PointerEvent
  let speed = 0
  /** The distance that was moved beyond whole lines. */
  let rest = 0
  let frame = 0

  const scroll = (distance: number) => {
    const lineHeight = screen.clientHeight / terminal.rows
    const lines = Math.trunc((rest + distance) / lineHeight)
    rest += distance - lines * lineHeight
    if (terminal.buffer.active.type === 'normal' && terminal.modes.mouseTrackingMode === 'none') {
      terminal.scrollLines(lines)
      return
    }
    // These programs scroll by themselves when the wheel is turned.
    const { clientX, clientY } = last
    const turn = { clientX, clientY, deltaY: Math.sign(lines), deltaMode: WheelEvent.DOM_DELTA_LINE, cancelable: true }
    for (let line = 0; line < Math.abs(lines); line++) element.dispatchEvent(new WheelEvent('wheel', turn))
  }
  const flick = (before: number) => {
    frame = requestAnimationFrame(now => {
      scroll(speed * (now - before))
      speed *= SPEED_LEFT
      if (Math.abs(speed) > LOWEST_SPEED && element.isConnected) flick(now)
    })
  }
  const follow = (event: PointerEvent) => {
    if (event.pointerType !== 'touch' || !event.isPrimary) return
    cancelAnimationFrame(frame)
    if (event.type === 'pointerdown') rest = speed = 0
    else if (event.type === 'pointermove') {
      speed = (last.clientY - event.clientY) / Math.max(1, event.timeStamp - last.timeStamp)
      scroll(last.clientY - event.clientY)
    } else if (event.timeStamp - last.timeStamp < REST_MS) flick(event.timeStamp)
    last = event
  }
  for (const type of ['pointerdown', 'pointermove', 'pointerup'] as const) element.addEventListener(type, follow)
}
