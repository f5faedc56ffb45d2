export { httpRequest, NetworkError, REQUEST_TIMEOUT_MS, type HttpRequest } from './http.ts'
export { serviceAddress } from './service-address.ts'
