import type { editor } from 'monaco-editor/editor'

import { commonOptions, MonacoPool } from '../editors/index.ts'

/** If computing a diff takes longer, changes are shown as whole blocks. An exact diff could take many seconds. */
const MAX_COMPUTATION_MS = 500

export const diffEditors = new MonacoPool<editor.IStandaloneDiffEditor>((monaco, element) =>
  monaco.editor.createDiffEditor(element, {
    ...commonOptions(),
    originalEditable: false,
    minimap: { enabled: false },
    diffWordWrap: 'on',
    // The indentation may be the only change.
    ignoreTrimWhitespace: false,
    lineNumbersMinChars: 4,
    renderIndicators: false,
    renderMarginRevertIcon: false,
    renderGutterMenu: false,
    renderOverviewRuler: false,
    scrollbar: {
      useShadows: false,
      verticalScrollbarSize: 4,
      horizontalScrollbarSize: 4,
      alwaysConsumeMouseWheel: false,
    },
    hideUnchangedRegions: { enabled: true },
    enableSplitViewResizing: false,
    useInlineViewWhenSpaceIsLimited: false,
    padding: { top: 8, bottom: 8 },
    folding: false,
    glyphMargin: true,
    maxComputationTime: MAX_COMPUTATION_MS,
  }),
)
