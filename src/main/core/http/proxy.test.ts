import { expect, onTestFinished, test } from 'vitest'

import { startHttpService } from '../../../../tests/support/http-service.ts'
import { httpRequest, adoptProxy } from './index.ts'

test('requests take the proxy of the environment, except those to this machine and to exceptions', async () => {
  const answering = (text: string) => startHttpService(() => ({ text }))
  const [proxy, own] = await Promise.all([answering('proxy'), answering('own')])
  onTestFinished(() => proxy.close())
  onTestFinished(() => own.close())
  const { host, port } = new URL(proxy.url)
  const read = async (address: string) => (await httpRequest(address)).text()

  adoptProxy({ HTTP_PROXY: host, NO_PROXY: '*' })
  await expect(read('http://nowhere.invalid/')).rejects.toThrow('could not be found')
  // Many programs also accept a proxy without "http://".
  adoptProxy({ HTTP_PROXY: host, NO_PROXY: 'nowhere.invalid' })
  expect(await read('http://tracker.invalid/issues')).toBe('proxy')
  expect(proxy.requests[0]?.path).toBe('http://tracker.invalid/issues')
  expect(await read(own.url)).toBe('own')
  expect(await read(own.url.replace('127.0.0.1', 'localhost'))).toBe('own')
  await expect(read(`http://nowhere.invalid:${port}`)).rejects.toThrow('could not be found')
})
