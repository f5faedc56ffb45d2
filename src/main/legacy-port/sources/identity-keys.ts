import { realpathSync } from 'node:fs'
import { posix, resolve, sep } from 'node:path'

import { parseGitHubRepository } from '#shared/github-repository.ts'

import { toInteger } from './legacy-rows.ts'

/** File systems that ignore the case of names. */
const IGNORES_CASE = ['darwin', 'win32'].includes(process.platform)

export function normalizePort(value: unknown): number {
  return toInteger(value) ?? 22
}

/** Two connections with the same fingerprint are the same. */
export function makeSshFingerprint(host: string, port: number, username: string): string {
  return [host.trim().toLowerCase(), port, username.trim().toLowerCase()].join(':')
}

export function localProjectIdentityKey(path: string): string {
  return `local:${normalizeLocalPath(path)}`
}

export function sshProjectIdentityKey(fingerprint: string, path: string): string {
  return `ssh:${fingerprint}:${normalizeRemotePath(path)}`
}

function normalizeLocalPath(rawPath: string): string {
  const path = rawPath.trim()
  if (path === '') return ''
  const real = resolveLinks(path)
  const normalized = real === '/' ? real : real.replace(/[/\\]+$/, '') || sep
  return IGNORES_CASE ? normalized.toLowerCase() : normalized
}

function resolveLinks(path: string): string {
  try {
    return realpathSync.native(path)
  } catch {
    // The folder may have been moved or deleted.
    return resolve(path)
  }
}

function normalizeRemotePath(rawPath: string): string {
  const path = rawPath.trim()
  return path === '' ? '' : posix.normalize(path).replace(/(?<=.)\/+$/, '')
}

/** One key for all addresses of a GitHub repository, and for any other remote its address. */
export function gitRemoteIdentityKey(remote: string): string | undefined {
  const address = parseGitHubRepository(remote)?.repositoryUrl ?? remote.trim()
  const name = address.replace(/\.git$/i, '').replace(/\/+$/, '')
  return name === '' ? undefined : `git:${name.toLowerCase()}`
}
