// The code editor has no types for its languages.
declare module 'monaco-editor/languages/definitions/hcl/hcl' {
  import type { languages } from 'monaco-editor/editor'

  export const language: { tokenizer: { root: languages.IMonarchLanguageRule[] } }
}
