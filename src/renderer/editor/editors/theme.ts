import { DARK_THEME } from '#shared/theme.ts'

import type { Monaco } from '../../stores/models/index.ts'

/** The style sheet's variable for each of the editor's colours. */
const COLOURS: Record<string, string> = {
  'editor.background': '--monaco-bg',
  'editor.foreground': '--monaco-fg',
  'editor.lineHighlightBackground': '--monaco-line-highlight',
  'editor.lineHighlightBorder': '--monaco-line-highlight',
  'editor.selectionBackground': '--xterm-selection-bg',
  'editorLineNumber.foreground': '--monaco-line-number',
  'editorLineNumber.activeForeground': '--monaco-fg',
  'editorGutter.background': '--monaco-gutter',
  'diffEditor.insertedTextBackground': '--monaco-inserted-text-bg',
  'diffEditor.insertedLineBackground': '--monaco-inserted-line-bg',
  'diffEditor.insertedTextBorder': '--monaco-inserted-text-border',
  'diffEditor.removedTextBackground': '--monaco-removed-text-bg',
  'diffEditor.removedLineBackground': '--monaco-removed-line-bg',
  'diffEditor.removedTextBorder': '--monaco-removed-text-border',
  'diffEditor.unchangedRegionBackground': '--monaco-unchanged-region-bg',
  'diffEditor.border': '--monaco-diff-border',
  'diffEditor.diagonalFill': '--monaco-diff-diagonal-fill',
  'diffEditor.unchangedRegionForeground': '--foreground-muted',
  'editorWidget.background': '--background-2',
  'editorWidget.foreground': '--foreground',
  'editorWidget.border': '--border-control',
  'input.background': '--control',
  'input.border': '--border-control',
  focusBorder: '--accent',
}

/** Applies the page's current colours to all editors. */
export function applyMonacoTheme(monaco: Monaco): void {
  const page = document.documentElement
  const style = getComputedStyle(page)
  const isDark = page.classList.contains(DARK_THEME)
  const colors = Object.entries(COLOURS).flatMap(([id, name]) => {
    const colour = cssColorToHex(style.getPropertyValue(name).trim())
    // Leave out transparent colours, because even an invisible border takes space and moves the text.
    return colour.endsWith('00') && colour.length === 9 ? [] : [[id, colour]]
  })
  const name = isDark ? 'custom-dark' : 'custom-light'
  const base = isDark ? 'vs-dark' : 'vs'
  monaco.editor.defineTheme(name, { base, inherit: true, rules: [], colors: Object.fromEntries(colors) })
  monaco.editor.setTheme(name)
}

/** The editor only accepts hex colours. Drawing a pixel converts every colour that CSS allows. */
function cssColorToHex(colour: string): string {
  const pixel = new OffscreenCanvas(1, 1).getContext('2d')!
  pixel.fillStyle = colour || 'transparent'
  pixel.fillRect(0, 0, 1, 1)
  const bytes = [...pixel.getImageData(0, 0, 1, 1).data]
  return `#${bytes.map(byte => byte.toString(16).padStart(2, '0')).join('')}`
}
