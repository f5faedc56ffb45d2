import type { Session } from './pipe.ts'

const CONTROL = 2
const META = 4
const ZOOM_KEYS = {
  zoomIn: ['=', 'Equal', 187],
  zoomOut: ['-', 'Minus', 189],
  resetZoom: ['0', 'Digit0', 48],
} as const

export type EditCommand = 'undo' | 'redo' | 'paste'
export type ZoomChange = keyof typeof ZOOM_KEYS

/** Runs an editing command in the page, as its key would. */
export async function edit(page: Session, command: EditCommand): Promise<void> {
  // The key itself does nothing; the browser runs the command that is sent with it.
  const key = { key: 'Unidentified', commands: [command] }
  await page.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key })
  await page.send('Input.dispatchKeyEvent', { type: 'keyUp', key: 'Unidentified' })
}

/** What has the focus, such as an image, may zoom itself with these keys. */
const LEAVE_NEXT_KEY =
  `globalThis.leaveKey ??= event => event.stopImmediatePropagation(); ` +
  `addEventListener('keydown', leaveKey, { capture: true, once: true })`
/** An embedded page may have got the key, and the next one belongs to the person. */
const TAKE_NEXT_KEY = `removeEventListener('keydown', leaveKey, true)`

/** Presses the browser's own zoom key, so that everything the page measures takes the zoom into account. */
export async function zoom(page: Session, change: ZoomChange): Promise<void> {
  const [key, code, keyCode] = ZOOM_KEYS[change]
  // The browser only recognises its own shortcuts when the native key code is set.
  const codes = { windowsVirtualKeyCode: keyCode, nativeVirtualKeyCode: keyCode }
  const press = { key, code, modifiers: process.platform === 'darwin' ? META : CONTROL, ...codes }
  await page.send('Runtime.evaluate', { expression: LEAVE_NEXT_KEY })
  await page.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...press })
  await page.send('Runtime.evaluate', { expression: TAKE_NEXT_KEY })
  await page.send('Input.dispatchKeyEvent', { type: 'keyUp', ...press })
}

/** While an embedded view has the focus, `document.hasFocus()` is false in our page. */
const HAS_FOCUS = `document.hasFocus() || document.activeElement?.executeScript
  ?.({ code: 'document.hasFocus()' }).then(([hasFocus]) => hasFocus === true) || false`

/** Also returns false when the page is gone. */
export async function hasFocus(page: Session): Promise<boolean> {
  const question = { expression: HAS_FOCUS, awaitPromise: true, returnByValue: true }
  return page.send('Runtime.evaluate', question).then(
    ({ result }) => result.value === true,
    () => false,
  )
}

/** Returns the local path of a file that the page stored under this id. */
export async function readFilePath(page: Session, id: number): Promise<string> {
  if (!Number.isInteger(id)) return ''
  const { result } = await page.send('Runtime.evaluate', { expression: `tolvanFile(${id})` })
  if (!result.objectId) return ''
  const { path } = await page.send('DOM.getFileInfo', { objectId: result.objectId })
  await page.send('Runtime.releaseObject', { objectId: result.objectId })
  return path
}
