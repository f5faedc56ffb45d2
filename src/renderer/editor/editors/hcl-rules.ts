import { language } from 'monaco-editor/languages/definitions/hcl/hcl'

/**
 * Mends the editor's rules for the blocks of HCL and Terraform. Several of their parts can match the same blanks or the
 * same word. So after a word and a few thousand blanks they try billions of divisions, and the window stops. Here each
 * part takes all that it can. The same texts match as before.
 */
export function mendHclRules(): void {
  language.tokenizer.root = language.tokenizer.root.map(rule => {
    if (!Array.isArray(rule) || !(rule[0] instanceof RegExp)) return rule
    const source = rule[0].source
      .replaceAll(/\[ \\t\][*+]/g, '$&(?![ \\t])')
      .replaceAll('([\\w-]+|', '([\\w-]+(?![\\w-])|')
    return [new RegExp(source), ...rule.slice(1)] as typeof rule
  })
}
