import { events } from '../../core/events/index.ts'
import { projectManager } from '../projects/index.ts'
import { taskManager } from '../tasks/index.ts'
import { GitWatcherRegistry } from './git-watcher-registry.ts'

export const gitWatcherRegistry = new GitWatcherRegistry({ events, projectManager, taskManager })
