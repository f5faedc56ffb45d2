export { Resource, type ResourceContext, type ResourceStrategy } from './resource.ts'
export { whileVisible } from './while-visible.ts'
