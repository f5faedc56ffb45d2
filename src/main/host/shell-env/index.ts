export { buildExternalToolEnv } from './external-tool-env.ts'
export { withOwnPrograms } from './own-programs.ts'
export {
  addNewUserFolders,
  CAPTURE_TIMEOUT_MS,
  IN_TMUX,
  isUserEnvKnown,
  parseEnvOutput,
  parseUmask,
  PRINT_ENV_COMMAND,
  RENEWAL_TIMEOUT_MS,
  resolveUserEnv,
  SHELL_ENV_CAPTURE_GUARD,
} from './user-env.ts'
export { getWindowsEnvValue, getWindowsShell, ONLY_PATH_IS_SEARCHED, restoreProgramSearch } from './windows-env.ts'
