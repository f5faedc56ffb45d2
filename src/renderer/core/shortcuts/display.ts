import { detectPlatform, formatForDisplay, type RegisterableHotkey } from '@tanstack/react-hotkeys'

type Modifier = 'Control' | 'Alt' | 'Shift' | 'Meta'

/** In the order in which they are shown. */
const MODIFIERS: Record<Modifier, { mac: string; other: string }> = {
  Control: { mac: '⌃', other: 'Ctrl' },
  Alt: { mac: '⌥', other: 'Alt' },
  Shift: { mac: '⇧', other: 'Shift' },
  Meta: { mac: '⌘', other: 'Win' },
}

const MODIFIER_NAMES: Record<string, Modifier | 'Mod'> = {
  control: 'Control',
  ctrl: 'Control',
  shift: 'Shift',
  alt: 'Alt',
  option: 'Alt',
  command: 'Meta',
  cmd: 'Meta',
  meta: 'Meta',
  commandorcontrol: 'Mod',
  mod: 'Mod',
}

const KEYS: Record<string, string> = {
  arrowup: '↑',
  up: '↑',
  arrowdown: '↓',
  down: '↓',
  arrowleft: '←',
  left: '←',
  arrowright: '→',
  right: '→',
  enter: '↵',
  return: '↵',
  escape: 'Esc',
  esc: 'Esc',
  backspace: '⌫',
  delete: '⌦',
  del: '⌦',
  tab: '⇥',
  space: '␣',
  spacebar: '␣',
  '': '␣',
  home: 'Home',
  end: 'End',
  pageup: 'PageUp',
  pgup: 'PageUp',
  pagedown: 'PageDown',
  pgdn: 'PageDown',
}

function keyLabel(key: string): string {
  const label = KEYS[key.toLowerCase()]
  if (label !== undefined) return label
  // A key by its position, such as "[Slash]".
  if (/^\[\w+\]$/.test(key)) return formatForDisplay(key as RegisterableHotkey)
  return key.length === 1 || /^f\d+$/.test(key) ? key.toUpperCase() : key
}

/**
 * Returns the key caps for a hotkey as the current system shows them: "Mod+Shift+N" is one cap, ⇧⌘N, on macOS, and
 * Ctrl, Shift and N elsewhere.
 */
export function hotkeyCaps(hotkey: string, isMac = detectPlatform() === 'mac'): string[] {
  const parts = hotkey.endsWith('++') ? [...hotkey.slice(0, -2).split('+'), '+'] : hotkey.split('+')
  const key = parts.pop() ?? ''
  const held = new Set(
    parts.map(part => {
      const modifier = MODIFIER_NAMES[part.trim().toLowerCase()]
      return modifier === 'Mod' ? (isMac ? 'Meta' : 'Control') : modifier
    }),
  )
  const caps = (Object.keys(MODIFIERS) as Modifier[])
    .filter(modifier => held.has(modifier))
    .map(modifier => MODIFIERS[modifier][isMac ? 'mac' : 'other'])
  caps.push(keyLabel(key.trim()))
  return isMac ? [caps.join('')] : caps
}
