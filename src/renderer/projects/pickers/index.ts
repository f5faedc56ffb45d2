export { GithubAuthDisclaimer } from './github-auth-disclaimer.tsx'
export { useGithubOwners } from './github-owners.ts'
export { LocalDirectorySelector } from './local-directory-selector.tsx'
export { OwnerField } from './owner-field.tsx'

export { parentOf, RemoteDirectorySelector } from './remote-directory-selector.tsx'
export { SshConnectionSelector } from './ssh-connection-selector.tsx'
export { VisibilityField, type RepositoryVisibility } from './visibility-field.tsx'
