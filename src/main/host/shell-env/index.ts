export { buildExternalToolEnv, stripPathLikeAppImageEntries } from './external-tool-env.ts'
export { ensureUserBinDirsInPath, pathEntryExists } from './user-bin-dirs.ts'
export { mergePath, parseEnvOutput, PRINT_ENV_COMMAND, resolveUserEnv, SHELL_ENV_CAPTURE_GUARD } from './user-env.ts'
export {
  ensureWindowsNpmGlobalBinInPath,
  getWindowsEnvKey,
  getWindowsEnvValue,
  getWindowsPathEnvKey,
  prependWindowsPathEntry,
} from './windows-env.ts'
