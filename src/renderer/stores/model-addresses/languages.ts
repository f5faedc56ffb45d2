import { lastName } from '#shared/paths.ts'

/** File extensions by the editor's language ids. Languages that the editor lacks are mapped to a similar one. */
const EXTENSIONS: Record<string, string> = {
  javascript: 'js jsx mjs cjs',
  typescript: 'ts tsx mts cts',
  python: 'py pyi',
  java: 'java',
  c: 'c h',
  cpp: 'cpp cc cxx hpp',
  csharp: 'cs',
  go: 'go',
  rust: 'rs',
  ruby: 'rb',
  php: 'php',
  swift: 'swift',
  kotlin: 'kt kts',
  scala: 'scala',
  shell: 'sh bash zsh fish',
  powershell: 'ps1',
  yaml: 'yml yaml',
  json: 'json jsonc',
  xml: 'xml svg',
  html: 'html htm vue svelte',
  css: 'css',
  scss: 'scss sass',
  less: 'less',
  sql: 'sql',
  markdown: 'md markdown',
  mdx: 'mdx',
  dart: 'dart',
  lua: 'lua',
  perl: 'perl pl',
  r: 'r',
  dockerfile: 'dockerfile',
  ini: 'ini toml properties',
  hcl: 'tf hcl',
  graphql: 'graphql gql',
  proto: 'proto',
  elixir: 'ex exs',
  plaintext: 'log txt',
}

const LANGUAGES = new Map(
  Object.entries(EXTENSIONS).flatMap(([language, names]) => names.split(' ').map(name => [name, language])),
)

/** Returns the language for syntax highlighting, also in diffs. */
export function getMonacoLanguageId(filePath: string): string {
  const name = lastName(filePath).toLowerCase()
  const language = LANGUAGES.get(name.slice(name.lastIndexOf('.') + 1))
  return language ?? (name.includes('dockerfile') ? 'dockerfile' : 'plaintext')
}
