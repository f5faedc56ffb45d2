// Lets a test look into the window's stores, which show on no screen yet.
import { appState } from '../../src/renderer/core/app-state/index.ts'
import { taskReaper } from '../../src/renderer/stores/task-reaper/index.ts'

Object.assign(globalThis, { appState, taskReaper })
