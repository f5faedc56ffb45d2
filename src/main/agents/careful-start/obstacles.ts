import type { Obstacle } from './types.ts'

/** Tells the person why the agent waits, what it could do, and how it would start by itself. */
export function describeObstacle(obstacle: Obstacle, name: string): string {
  const tell = (who: string, advice = '') =>
    `A stranger wrote this, and ${who} can run their files without asking.${advice && ` ${advice}`}`
  switch (obstacle.type) {
    case 'old-version':
      return tell(
        `this version of ${name}`,
        `Version ${obstacle.firstVersion} or later asks first: update it and try again.`,
      )
    case 'own-options':
      return tell(`${name} with your own options`, 'Without them in its settings it asks first.')
    case 'own-plugins':
      return tell(`${name} with your own plugins`)
    case 'not-installed':
      return `${name} was not found, and a stranger's program could start in its place. Install ${name} and try again.`
    case 'version-manager':
      return tell(`your version manager for ${name}`, 'Installed without one it asks first.')
    case 'settings-of-branch':
      return tell(`${name} with their settings for it`)
    case 'no-sandbox':
      return `A stranger wrote this, and this system forbids the sandbox in which ${name} runs commands here.`
    case 'git-filter':
      return tell(`the git filter for ${obstacle.file}`)
    case 'unable':
      return tell(name)
    default:
      return obstacle satisfies never
  }
}
