export { downloadFile } from './download.ts'
export { explainNoConnection, httpRequest, NetworkError, StatusError, type HttpRequest } from './http.ts'
export { adoptProxy } from './proxy.ts'
export { serviceAddress } from './service-address.ts'
