export { httpRequest, NetworkError, type HttpRequest } from './http.ts'
export { useProxyOfEnvironment } from './proxy.ts'
export { serviceAddress } from './service-address.ts'
