import type { TerminalSize } from '#shared/terminals.ts'

const MINIMUM_COLS = 2
const MINIMUM_ROWS = 1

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
    cols: Math.max(MINIMUM_COLS, Math.floor((width - scrollbarWidth) / cellWidth)),
    rows: Math.max(MINIMUM_ROWS, Math.floor(height / cellHeight)),
  }
}
