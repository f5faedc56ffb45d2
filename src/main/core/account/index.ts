export { tolvanAccountService } from './account-service.ts'
export { authServer, hasHostedAccounts, setAuthServer } from './auth-server.ts'
export { accountController } from './controller.ts'
