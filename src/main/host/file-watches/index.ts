export { endWatching, setWatchPaths, stopWatching, watchTrackedFolders } from './watch-registry.ts'
