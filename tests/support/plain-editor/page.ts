// The window's code editor with the window's settings, and nothing else, to compare the window with.
import '../../../src/renderer/styles.css'
import type { Bridge } from '#shared/bridge.ts'

import { diffEditors } from '../../../src/renderer/editor/diff/diff-editors.ts'
import { codeEditors } from '../../../src/renderer/editor/editors/index.ts'
import type { TextModel } from '../../../src/renderer/stores/models/index.ts'

const bridge: Pick<Bridge, 'eventOn'> = { eventOn: () => () => {} }
Object.assign(globalThis, { tolvan: bridge })

const code = await codeEditors.lease()
const diff = await diffEditors.lease()
// The window shows diffs like this by default.
diff.editor.updateOptions({ renderSideBySide: false })
diff.editor.getOriginalEditor().updateOptions({ wordWrapOverride2: 'off' })
const { editor } = code.monaco
const load = async (name: string) => editor.createModel(await (await fetch(name)).text(), 'python')
let shown: TextModel[] = []

function put(element: HTMLElement, models: TextModel[], show: () => void): void {
  if (!element.isConnected) document.body.replaceChildren(element)
  show()
  for (const model of shown) model.dispose()
  shown = models
}

Object.assign(globalThis, {
  async showFile(name: string) {
    const model = await load(name)
    put(code.element, [model], () => code.editor.setModel(model))
  },
  async showDiff(before: string, after: string) {
    const [original, modified] = await Promise.all([load(before), load(after)])
    put(diff.element, [original, modified], () => diff.editor.setModel({ original, modified }))
  },
})
