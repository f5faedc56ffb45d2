import type { TerminalSize } from '#shared/terminals.ts'

/** Programs draw nothing sensible in less. */
export const MINIMUM_SIZE: TerminalSize = { cols: 2, rows: 1 }

/** How many cells fit, or null where that cannot be told: the container is not laid out, or the cell not measured. */
export function measureDimensions(
  container: HTMLElement,
  cellWidth: number,
  cellHeight: number,
  scrollbarWidth = 0,
): TerminalSize | null {
  if (cellWidth === 0 || cellHeight === 0) return null
  const style = getComputedStyle(container)
  const width = Math.max(0, Number.parseInt(style.width, 10))
  const height = Number.parseInt(style.height, 10)
  if (Number.isNaN(width) || !(height > 0)) return null
  return {
    cols: Math.max(MINIMUM_SIZE.cols, Math.floor((width - scrollbarWidth) / cellWidth)),
    rows: Math.max(MINIMUM_SIZE.rows, Math.floor(height / cellHeight)),
  }
}
