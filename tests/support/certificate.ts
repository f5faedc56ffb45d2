import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'

const KEY_TYPE = ['-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes', '-days', '2']

/**
 * Creates a certificate for a server on 127.0.0.1. Only programs that get its `file` in NODE_EXTRA_CA_CERTS trust it.
 */
export function makeCertificate(folder: string): { file: string; key: string; cert: string } {
  return create(folder, 'certificate', '127.0.0.1', ['-addext', 'subjectAltName=IP:127.0.0.1'])
}

/** Creates a certificate authority, as companies have one, and a certificate of it for these host names. */
export function makeCompanyCertificate(folder: string, hosts: string[]) {
  const authority = create(folder, 'authority', 'Company authority', [])
  const names = hosts.map(host => `DNS:${host}`).join(',')
  const signed = ['-CA', authority.file, '-CAkey', authority.keyFile, '-addext', `subjectAltName=${names}`]
  const usual = ['-addext', 'basicConstraints=critical,CA:FALSE']
  return { authorityFile: authority.file, ...create(folder, 'server', 'Server', [...signed, ...usual]) }
}

function create(folder: string, name: string, subject: string, options: string[]) {
  const [file, keyFile] = [join(folder, `${name}.pem`), join(folder, `${name}-key.pem`)]
  const request = ['req', '-x509', ...KEY_TYPE, '-subj', `/CN=${subject}`, ...options, '-keyout', keyFile, '-out', file]
  execFileSync('openssl', request, { stdio: 'pipe' })
  return { file, keyFile, key: readFileSync(keyFile, 'utf8'), cert: readFileSync(file, 'utf8') }
}
