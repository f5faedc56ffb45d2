import type { TerminalSize } from '#shared/terminals.ts'

/** Programs can't draw anything useful in a smaller terminal. */
export const MINIMUM_SIZE: TerminalSize = { cols: 2, rows: 1 }

/** Returns how many cells fit, or null if the container has no layout yet or the cell was not measured. */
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
