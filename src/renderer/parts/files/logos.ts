import c from './logos/c.svg?raw'
import cplusplus from './logos/cplusplus.svg?raw'
import css from './logos/css.svg?raw'
import docker from './logos/docker.svg?raw'
import git from './logos/git.svg?raw'
import gnubash from './logos/gnubash.svg?raw'
import go from './logos/go.svg?raw'
import html5 from './logos/html5.svg?raw'
import javascript from './logos/javascript.svg?raw'
import json from './logos/json.svg?raw'
import markdown from './logos/markdown.svg?raw'
import openjdk from './logos/openjdk.svg?raw'
import php from './logos/php.svg?raw'
import python from './logos/python.svg?raw'
import react from './logos/react.svg?raw'
import ruby from './logos/ruby.svg?raw'
import rust from './logos/rust.svg?raw'
import sass from './logos/sass.svg?raw'
import svelte from './logos/svelte.svg?raw'
import typescript from './logos/typescript.svg?raw'
import vuedotjs from './logos/vuedotjs.svg?raw'
import yaml from './logos/yaml.svg?raw'

export interface Logo {
  /** An SVG path for a view box of 24 by 24. */
  path: string
  /** A shade of the language's colour that is readable in both themes. The default is the colour of the text. */
  colour?: string
}

const logo = (icon: string, colour?: string): Logo => ({ path: /<path d="([^"]+)"/.exec(icon)?.[1] ?? '', colour })

const REACT = logo(react, '#0c8fb8')
const JAVASCRIPT = logo(javascript, '#a88a10')
const SASS = logo(sass, '#c9598f')
const YAML = logo(yaml, '#d0453f')
const MARKDOWN = logo(markdown)
const CPLUSPLUS = logo(cplusplus, '#3b82c4')
const BASH = logo(gnubash, '#3f9a1f')
const DOCKER = logo(docker, '#2387d8')
const GIT = logo(git, '#e5502f')

/** Files with a special name. */
export const FILENAME_MAP = new Map([
  ['Dockerfile', DOCKER],
  ['dockerfile', DOCKER],
  ['.gitignore', GIT],
  ['.gitattributes', GIT],
  ['.gitmodules', GIT],
])

export const EXTENSION_MAP = new Map([
  ['ts', logo(typescript, '#3178c6')],
  ['tsx', REACT],
  ['jsx', REACT],
  ['js', JAVASCRIPT],
  ['mjs', JAVASCRIPT],
  ['cjs', JAVASCRIPT],
  ['html', logo(html5, '#e34f26')],
  ['css', logo(css, '#8f63c9')],
  ['scss', SASS],
  ['sass', SASS],
  ['json', logo(json)],
  ['yaml', YAML],
  ['yml', YAML],
  ['md', MARKDOWN],
  ['mdx', MARKDOWN],
  ['py', logo(python, '#3f7fb5')],
  ['go', logo(go, '#0c90b0')],
  ['rs', logo(rust)],
  ['php', logo(php, '#7377b3')],
  ['rb', logo(ruby, '#d5423b')],
  ['java', logo(openjdk, '#cf6f14')],
  ['c', logo(c, '#6f86a3')],
  ['cpp', CPLUSPLUS],
  ['cc', CPLUSPLUS],
  ['cxx', CPLUSPLUS],
  // The icon set has no logo for C#.
  ['cs', logo(c, '#9a5fc4')],
  ['sh', BASH],
  ['bash', BASH],
  ['zsh', BASH],
  ['vue', logo(vuedotjs, '#2f9e6c')],
  ['svelte', logo(svelte, '#f0502a')],
])

/** Image formats, which differ by colour. */
export const IMAGE_ICON_META = new Map([
  ['png', { label: 'PNG', colour: '#0284c7' }],
  ['jpg', { label: 'JPG', colour: '#059669' }],
  ['jpeg', { label: 'JPG', colour: '#059669' }],
  ['gif', { label: 'GIF', colour: '#c04bd1' }],
  ['webp', { label: 'WEBP', colour: '#8b5cf6' }],
  ['svg', { label: 'SVG', colour: '#ea580c' }],
  ['bmp', { label: 'BMP', colour: '#0891b2' }],
  ['ico', { label: 'ICO', colour: '#b9770c' }],
])
