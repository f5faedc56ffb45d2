// The code editor itself. Because it is large, only `load-monaco.ts` imports it, when the first file or diff opens.
import './monaco.css'
import 'monaco-editor/features/register.all'
import 'monaco-editor/languages/definitions/register.all'
import EditorWorker from 'monaco-editor/editor/editor.worker?worker'
import JsonWorker from 'monaco-editor/languages/features/json/json.worker?worker'
import { jsonDefaults } from 'monaco-editor/languages/features/json/register'
import {
  javascriptDefaults,
  JsxEmit,
  ModuleKind,
  ModuleResolutionKind,
  ScriptTarget,
  typescriptDefaults,
} from 'monaco-editor/languages/features/typescript/register'
import TsWorker from 'monaco-editor/languages/features/typescript/ts.worker?worker'

import { mendHclRules } from './hcl-rules.ts'

export * from 'monaco-editor/editor'

self.MonacoEnvironment = {
  getWorker(_id, label) {
    if (label === 'json') return new JsonWorker()
    return label === 'typescript' || label === 'javascript' ? new TsWorker() : new EditorWorker()
  },
}

mendHclRules()

const COMPILER_OPTIONS = {
  target: ScriptTarget.ES2020,
  lib: ['es2020', 'dom', 'dom.iterable'],
  module: ModuleKind.ESNext,
  moduleResolution: ModuleResolutionKind.NodeJs,
  allowNonTsExtensions: true,
  noEmit: true,
}
typescriptDefaults.setCompilerOptions({
  ...COMPILER_OPTIONS,
  jsx: JsxEmit.ReactJSX,
  strict: true,
  skipLibCheck: true,
  esModuleInterop: true,
  allowSyntheticDefaultImports: true,
  forceConsistentCasingInFileNames: true,
  resolveJsonModule: true,
  isolatedModules: true,
})
javascriptDefaults.setCompilerOptions({ ...COMPILER_OPTIONS, jsx: JsxEmit.React, allowJs: true, checkJs: false })
for (const defaults of [typescriptDefaults, javascriptDefaults]) {
  // The editor knows only the open files, so it would mark every import as an error.
  defaults.setDiagnosticsOptions({ noSemanticValidation: true, noSuggestionDiagnostics: true })
  defaults.setEagerModelSync(true)
}
// Many files with comments have the extension ".json".
jsonDefaults.setDiagnosticsOptions({ validate: true, allowComments: true, trailingCommas: 'ignore' })
