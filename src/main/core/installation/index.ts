export { hasInstallation, installProgram, ownInstallation, registerInstallation } from './installation.ts'
export { runningProgram } from './program.ts'
