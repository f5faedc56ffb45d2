import { getInstallCommand, listDetectableProviders } from '#shared/agent-catalog/index.ts'
import type { DependencyCategory } from '#shared/dependencies.ts'

/** How a program is looked for, asked for its version and installed. */
export interface DependencyDescriptor {
  id: string
  name: string
  category: DependencyCategory
  /** Names under which it may be found, the likeliest first. */
  commands: string[]
  versionArgs: string[]
  docUrl: string
  /** One line for the person's shell, or undefined if this system has none. */
  getInstallCommand?: (platform: NodeJS.Platform) => string | undefined
  minVersion?: string
}

const GH_INSTALL_COMMANDS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'brew install gh',
  linux: 'sudo apt update && sudo apt install -y gh',
  // Nobody could answer its questions.
  win32: 'winget install GitHub.cli --accept-source-agreements --accept-package-agreements',
}

export const CORE_DEPENDENCIES: DependencyDescriptor[] = [
  {
    id: 'git',
    name: 'Git',
    category: 'core',
    commands: ['git'],
    versionArgs: ['--version'],
    docUrl: 'https://git-scm.com',
  },
  {
    id: 'gh',
    name: 'GitHub CLI',
    category: 'core',
    commands: ['gh'],
    versionArgs: ['--version'],
    docUrl: 'https://cli.github.com',
    getInstallCommand: platform => GH_INSTALL_COMMANDS[platform],
  },
  {
    id: 'tmux',
    name: 'tmux',
    category: 'core',
    commands: ['tmux'],
    versionArgs: ['-V'],
    docUrl: 'https://github.com/tmux/tmux',
  },
  {
    id: 'ssh',
    name: 'SSH',
    category: 'core',
    commands: ['ssh'],
    versionArgs: ['-V'],
    docUrl: 'https://www.openssh.com',
  },
  {
    id: 'node',
    name: 'Node.js',
    category: 'core',
    commands: ['node'],
    versionArgs: ['--version'],
    docUrl: 'https://nodejs.org',
    minVersion: '24.0.0',
  },
]

const AGENT_DEPENDENCIES = listDetectableProviders().map((agent): DependencyDescriptor => {
  const { id, name, commands, versionArgs, docUrl } = agent
  const getCommand = (platform: NodeJS.Platform) => getInstallCommand(agent, platform)
  return { id, name, category: 'agent', commands, versionArgs, docUrl, getInstallCommand: getCommand }
})

export const DEPENDENCIES = [...CORE_DEPENDENCIES, ...AGENT_DEPENDENCIES]

export function getDependencyDescriptor(id: string): DependencyDescriptor | undefined {
  return DEPENDENCIES.find(descriptor => descriptor.id === id)
}
