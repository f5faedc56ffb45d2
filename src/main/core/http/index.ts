export { httpRequest, NetworkError, type HttpRequest } from './http.ts'
export { adoptProxy } from './proxy.ts'
export { serviceAddress } from './service-address.ts'
