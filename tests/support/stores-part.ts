// Gives tests access to the window's stores.
import { appState } from '../../src/renderer/stores/app-state/index.ts'
import { taskReaper } from '../../src/renderer/stores/task-reaper/index.ts'

Object.assign(globalThis, { appState, taskReaper })
