import { WebglAddon } from '@xterm/addon-webgl'
import type { Terminal } from '@xterm/xterm'

let hasGpu: boolean | undefined

/** Where the processor would have to stand in for the graphics card, plain elements are quicker. */
function canDraw(): boolean {
  hasGpu ??= document.createElement('canvas').getContext('webgl2', { failIfMajorPerformanceCaveat: true }) !== null
  return hasGpu
}

/**
 * Draws a terminal with the graphics card until the answer is called. A browser keeps 16 such contexts and takes the
 * oldest away for the next one, so each is given back at once.
 */
export function drawWithGpu(terminal: Terminal): () => void {
  if (!canDraw()) return () => {}
  const addon = new WebglAddon()
  let isDrawing = true
  const stop = () => {
    if (!isDrawing) return
    isDrawing = false
    const canvases = [...(terminal.element?.querySelectorAll('canvas') ?? [])]
    addon.dispose()
    for (const canvas of canvases) canvas.getContext('webgl2')?.getExtension('WEBGL_lose_context')?.loseContext()
  }
  addon.onContextLoss(stop)
  try {
    terminal.loadAddon(addon)
  } catch {
    // The terminal goes on as it was.
    isDrawing = false
  }
  return stop
}
