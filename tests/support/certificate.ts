import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'

/**
 * Creates a certificate for a server on 127.0.0.1. Only programs that get its `file` in NODE_EXTRA_CA_CERTS trust it.
 */
export function makeCertificate(folder: string): { file: string; key: string; cert: string } {
  const [file, keyFile] = [join(folder, 'certificate.pem'), join(folder, 'certificate-key.pem')]
  const kind = ['-x509', '-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes', '-days', '2']
  const names = ['-subj', '/CN=127.0.0.1', '-addext', 'subjectAltName=IP:127.0.0.1']
  execFileSync('openssl', ['req', ...kind, ...names, '-keyout', keyFile, '-out', file], { stdio: 'pipe' })
  return { file, key: readFileSync(keyFile, 'utf8'), cert: readFileSync(file, 'utf8') }
}
