export { endWatching, setWatchPaths, stopWatching } from './watch-registry.ts'
