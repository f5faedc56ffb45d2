export {
  hasInstallation,
  installProgram,
  ownInstallation,
  registerInstallation,
  type Installation,
} from './installation.ts'
export { runningProgram, type PackagedProgram } from './program.ts'
