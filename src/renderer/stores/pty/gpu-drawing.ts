import { WebglAddon } from '@xterm/addon-webgl'
import type { Terminal } from '@xterm/xterm'

let hasGpu: boolean | undefined

/** Without a real graphics card, drawing with DOM elements is faster than WebGL. */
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
  // `failIfMajorPerformanceCaveat` does not exclude the browser's software renderer, which takes hundreds of
  // milliseconds to start.
  return !/SwiftShader|llvmpipe|softpipe|Basic Render|software/i.test(renderer)
}

/**
 * Draws a terminal with WebGL until the returned function is called. The browser allows only 16 WebGL contexts and
 * drops the oldest for a new one, so each is released at once.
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
    // If WebGL fails, the terminal continues with DOM elements.
    isDrawing = false
  }
  return stop
}
