import { WebglAddon } from '@xterm/addon-webgl'
import type { Terminal } from '@xterm/xterm'

let hasGpu: boolean | undefined

/** Where the processor would have to stand in for the graphics card, plain elements are quicker. */
function canDraw(): boolean {
  hasGpu ??= findGpu()
  return hasGpu
}

function findGpu(): boolean {
  const context = document.createElement('canvas').getContext('webgl2', { failIfMajorPerformanceCaveat: true })
  if (!context) return false
  const info = context.getExtension('WEBGL_debug_renderer_info')
  const renderer = String(context.getParameter(info?.UNMASKED_RENDERER_WEBGL ?? context.RENDERER))
  context.getExtension('WEBGL_lose_context')?.loseContext()
  // The browser's own stand-in does not count as slow, and takes hundreds of milliseconds to begin.
  return !/SwiftShader|llvmpipe|softpipe|Basic Render|software/i.test(renderer)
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
