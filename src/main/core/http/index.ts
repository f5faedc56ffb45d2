export { downloadFile } from './download.ts'
export { httpRequest, NetworkError, StatusError, type HttpRequest } from './http.ts'
export { adoptProxy } from './proxy.ts'
export { serviceAddress } from './service-address.ts'
