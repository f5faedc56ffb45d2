export { Resource } from './resource.ts'
export { whileVisible } from './while-visible.ts'
