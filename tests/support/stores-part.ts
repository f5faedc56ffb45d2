// Lets a test look into the window's stores, which show on no screen yet.
import { appState } from '../../src/renderer/core/app-state/index.ts'

Object.assign(globalThis, { appState })
