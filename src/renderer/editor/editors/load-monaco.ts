import { menuRedoChannel, menuUndoChannel } from '#shared/events.ts'

import { events } from '../../core/rpc/index.ts'
import { onThemeApplied } from '../../core/theme/index.ts'
import type { Monaco } from '../../stores/models/index.ts'
import { applyMonacoTheme } from './theme.ts'

let loading: Promise<Monaco> | undefined

/** Loads the code editor when it is first needed. After a failure, the next call tries again. */
export function loadMonaco(): Promise<Monaco> {
  loading ??= load()
  loading.catch(() => (loading = undefined))
  return loading
}

async function load(): Promise<Monaco> {
  const monaco = await import('./monaco.ts')
  applyMonacoTheme(monaco)
  onThemeApplied(() => applyMonacoTheme(monaco))
  answerMenu(monaco)
  return monaco
}

/** Handles undo and redo from the menu, because the browser's own commands don't affect the code editor. */
function answerMenu(monaco: Monaco): void {
  const run = (command: 'undo' | 'redo') => () =>
    monaco.editor.getEditors().forEach(each => each.hasTextFocus() && each.trigger('menu', command, null))
  events.on(menuUndoChannel, run('undo'))
  events.on(menuRedoChannel, run('redo'))
}
