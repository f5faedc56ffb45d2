export { type ProjectEvents, projectEvents } from './project-events.ts'
