export { httpRequest, NetworkError, type HttpRequest } from './http.ts'
export { serviceAddress } from './service-address.ts'
