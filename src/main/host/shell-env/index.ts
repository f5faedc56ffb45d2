export { buildExternalToolEnv } from './external-tool-env.ts'
export { ensureUserBinDirsInPath } from './user-bin-dirs.ts'
export { parseEnvOutput, PRINT_ENV_COMMAND, resolveUserEnv, SHELL_ENV_CAPTURE_GUARD } from './user-env.ts'
export {
  addNewPathFolders,
  getWindowsEnvValue,
  getWindowsShell,
  ONLY_PATH_IS_SEARCHED,
  powershellArgs,
  restoreProgramSearch,
} from './windows-env.ts'
