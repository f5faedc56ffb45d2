import { events } from '../../core/events/index.ts'
import { settingEvents } from '../../core/settings/index.ts'
import { sshConnectionManager } from '../../host/ssh/index.ts'
import { createDependenciesController } from './controller.ts'
import { DependencyManagers } from './managers.ts'

const managers = new DependencyManagers({ events, connect: id => sshConnectionManager.connect(id) })

settingEvents.on('setting:changed', key => {
  if (key === 'providerConfigs') managers.followCommands()
})

export const localDependencyManager = managers.local
export const dependenciesController = createDependenciesController(id => managers.get(id))
