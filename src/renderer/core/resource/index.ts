export { Resource, type ResourceContext, type ResourceStrategy } from './resource.ts'
