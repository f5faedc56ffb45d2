import { modelRegistry } from '../models/index.ts'

// What was typed in the last moment is kept, too.
addEventListener('pagehide', () => modelRegistry.keepAll())
