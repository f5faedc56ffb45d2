import { createSecureStorage } from '../../../shell/index.ts'
import { log } from '../log/index.ts'
import { EncryptedAppSecretsStore } from './secrets-store.ts'

export const encryptedAppSecretsStore = new EncryptedAppSecretsStore(createSecureStorage(log.warn))
