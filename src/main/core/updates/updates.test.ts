/*
 * Tests the update service with real archives, signatures, folders and a local HTTP server.
 * `setUp` packs and signs a version, serves it beside its feed, and starts a service on an
 * installed 1.2.0. The tests then compare the events sent, the requests counted by the server and
 * the version folders on the disk. The events are recorded by one spy on the shared emitter, and
 * each call of `told` empties that record.
 */
import { execFileSync, spawn } from 'node:child_process'
import { generateKeyPairSync } from 'node:crypto'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'

import { expect, onTestFinished, test, vi } from 'vitest'

import type { UpdateState } from '#shared/updates.ts'

import { addToFeed, publicKeyOf } from '../../../../scripts/feed.ts'
import { startHttpService, type ServiceAnswer } from '../../../../tests/support/http-service.ts'
import { expectLogged } from '../../../../tests/support/logs.ts'
import { events } from '../events/index.ts'
import { Installation } from '../installation/installation.ts'
import { SYSTEM, type Feed } from './feed.ts'
import { formatUpdaterError } from './messages.ts'
import { UpdateService } from './update-service.ts'

const newKey = () => {
  const { privateKey } = generateKeyPairSync('ed25519')
  return privateKey.export({ type: 'pkcs8', format: 'pem' })
}
/**
 * Each service made by `setUp` checks signatures with the public half of this key, so a feed
 * signed by another key has to fail.
 */
const privateKey = newKey()

function makeFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'tolvan-updates-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  return folder
}

/**
 * The only file of a version holds its number, which shows later which version a folder contains.
 */
const addVersion = (installation: Installation, version: string) =>
  installation.addVersion(version, async folder => writeFileSync(join(folder, 'program.json'), version))

interface Setup {
  offered?: string
  signedBy?: string
  releaseNotes?: Feed['releaseNotes']
}

/** An installed version 1.2.0, and a server that offers another one. */
async function setUp({ offered = '1.10.0', signedBy = privateKey, releaseNotes }: Setup = {}) {
  const folder = makeFolder()
  // The extra level "top" is needed because the service strips one level when it unpacks.
  mkdirSync(join(folder, 'packed/top'), { recursive: true })
  writeFileSync(join(folder, 'packed/top/program.json'), offered)
  const archive = join(folder, 'packed/new.tar.gz')
  execFileSync('tar', ['-czf', archive, '-C', join(folder, 'packed'), 'top'])
  const feedFile = await addToFeed({ version: offered, archive, privateKey: signedBy })
  // Release notes aren't part of the signed text, so they can be added after signing without
  // spoiling the signature.
  const feed = { ...(JSON.parse(readFileSync(feedFile, 'utf8')) as Feed), releaseNotes }

  const server = await startHttpService()
  onTestFinished(() => server.close())
  // The object is read at the time of the request, so a test can still change `feed` after
  // `setUp`.
  server.answer('/stable/feed.json', () => ({ body: feed }))
  server.answer('/stable/new.tar.gz', () => ({ text: readFileSync(archive) }))

  const installation = new Installation(join(folder, 'installed'))
  const home = await addVersion(installation, '1.2.0')
  await installation.switchTo(home)
  const updates = { url: `${server.url}/stable/feed.json`, key: publicKeyOf(privateKey) }
  const service = new UpdateService({ version: '1.2.0', home, updates }, installation)
  const end = { mayRestart: vi.fn(async () => true), restart: vi.fn(), quit: vi.fn() }
  service.initialize(end)
  onTestFinished(() => service.dispose())
  // Cleared because the spy on the shared emitter may hold calls from an earlier `setUp`.
  const emit = vi.spyOn(events, 'emit').mockClear()
  return {
    service,
    end,
    installation,
    home,
    server,
    feed,
    versions: () => readdirSync(join(folder, 'installed/versions')),
    /** The events since the last call, without repeated progress. */
    told: () => {
      // `splice(0)` takes the recorded calls out, so that each call returns only what is new.
      const names = emit.mock.calls.splice(0).map(([{ name }]) => name.replace('update:', ''))
      // Drops a name equal to the one before it: "progress, progress, downloaded" becomes
      // "progress, downloaded".
      return names.filter((name, index) => name !== names[index - 1])
    },
  }
}

test('a newer version is found, downloaded and started next, and replaces the old one', async () => {
  const releaseNotes = [{ note: 'Faster' }, { note: '' }, { note: 'Safer' }]
  const { service, end, installation, home, server, versions, told } = await setUp({ releaseNotes })
  // Both calls start before the feed has answered and must share one request.
  const found = await Promise.all([service.checkForUpdates(), service.checkForUpdates()])
  expect(found).toEqual([{ version: '1.10.0', releaseNotes }, found[0]])
  expect(server.requests.length).toBe(1)
  expect(told()).toEqual(['checking', 'available'])
  expect(await service.fetchReleaseNotes()).toBe('Faster\n\nSafer')
  await expect(service.quitAndInstall()).rejects.toThrow('status is "available", expected "downloaded"')

  const download = service.downloadUpdate()
  // This check falls into the download. It repeats the event "downloading", which `told` merges
  // with the first, and sends no request.
  await service.checkForUpdates()
  await download
  expect(told()).toEqual(['downloading', 'progress', 'downloaded'])
  expect(service.getState()).toMatchObject({ status: 'downloaded', downloadProgress: { percent: 100 } })
  await service.checkForUpdates()
  // Two requests in all: one for the feed and one for the archive.
  expect([told(), server.requests.length]).toEqual([['downloaded'], 2])

  // Whatever ends the program now, this version starts next.
  const next = installation.current!
  expect(readFileSync(join(next, 'program.json'), 'utf8')).toBe('1.10.0')

  end.mayRestart.mockResolvedValueOnce(false)
  await service.quitAndInstall()
  // A refusal sends "downloaded" again and leaves the update ready for the next call.
  expect(told()).toEqual(['downloaded'])

  await service.quitAndInstall()
  // `quitAndInstall` resolves before the short delay is over, so the call of `restart` has to be
  // waited for.
  await vi.waitFor(() => expect(end.restart).toHaveBeenCalledOnce())
  expect(told()).toEqual(['installing'])
  // The old version must stay while it is the running one.
  expect(versions().toSorted()).toEqual([basename(next), basename(home)].toSorted())
  // Stands for the next start, from the new folder. Without a feed it does nothing but remove the
  // other versions.
  new UpdateService({ version: '1.10.0', home: next }, installation).initialize(end)
  await vi.waitFor(() => expect(versions()).toEqual([basename(next)]))
})

test('a download does not replace another version that the person has installed meanwhile', async () => {
  const { service, installation } = await setUp()
  await service.checkForUpdates()
  const other = await addVersion(installation, '2.0.0')
  // From here on, the current version is no longer the `home` of the running service, so the
  // download is added but not switched to.
  await installation.switchTo(other)
  await service.downloadUpdate()
  expect(installation.current).toBe(other)
})

// The same version, an older one, and one that is higher but isn't three plain numbers.
test.each(['1.2.0', '1.1.9', '2.0.0-beta.1'])('version %s is not offered to 1.2.0', async offered => {
  const { service, told } = await setUp({ offered })
  expect(await service.checkForUpdates()).toBe(null)
  expect(told()).toEqual(['checking', 'not-available'])
  await expect(service.downloadUpdate()).rejects.toThrow('Cannot download: status is "idle", not "available"')
})

test('what the maker has not signed is never downloaded', async () => {
  const foreign = await setUp({ signedBy: newKey() })
  const changed = await setUp()
  // The address belongs to the signed text, so changing it after signing makes the signature
  // wrong.
  changed.feed.systems[SYSTEM]!.url = 'https://example.com/other.tar.gz'
  for (const { service, server } of [foreign, changed]) {
    expectLogged(/Auto-updater error: Version 1\.10\.0 is not signed by the maker/)
    await expect(service.checkForUpdates()).rejects.toThrow('not signed')
    await expect(service.downloadUpdate()).rejects.toThrow('Cannot download')
    // The single request is the one for the feed; the archive was never asked for.
    expect([service.getState().status, server.requests.length]).toEqual(['error', 1])
  }
})

test('a failed download leaves nothing behind, and can be repeated', async () => {
  const { service, installation, home, server, versions, told } = await setUp()
  await service.checkForUpdates()
  // Only the feed has been asked for so far. The last line of the test compares with this number
  // to show that no attempt needed a new check.
  const original = server.requests.length
  const whole = await fetch(`${server.url}/stable/new.tar.gz`).then(response => response.bytes())
  const serve = (answer: () => ServiceAnswer) => server.answer('/stable/new.tar.gz', answer)
  // Flips one bit and keeps the length, so that only the checksum can notice it.
  const damaged = Uint8Array.from(whole, (byte, index) => (index === 20 ? byte ^ 1 : byte))
  const faults: [string, () => ServiceAnswer][] = [
    ['smaller than it should be', () => ({ text: whole.subarray(0, 30) })],
    ['The connection to 127.0.0.1', () => 'cut'],
    ['larger than it should be', () => ({ text: Buffer.concat([whole, whole]) })],
    ['The download is damaged', () => ({ text: damaged })],
    ['HTTP 503: Service Unavailable', () => ({ status: 503 })],
  ]
  const expectFailure = async (message: string) => {
    expectLogged(new RegExp(`Update download failed:.*${message}`))
    // Empties the record, so that the events below belong to this attempt alone.
    told()
    await expect(service.downloadUpdate()).rejects.toThrow()
    expect(told().at(-1)).toBe('error')
    expect(service.getState()).toMatchObject({ status: 'error', error: expect.stringContaining(message) })
    // The new version has left no folder, and the old one is still current.
    expect([versions(), installation.current]).toEqual([[basename(home)], home])
  }
  for (const [message, answer] of faults) {
    serve(answer)
    await expectFailure(message)
  }

  serve(() => ({ text: whole }))
  // Taken before the spy replaces the method, so that the real one can be called from inside it.
  const add = installation.addVersion.bind(installation)
  vi.spyOn(installation, 'addVersion').mockImplementationOnce((version, fill) =>
    add(version, async folder => {
      // On Linux, writing to this device fails as on a full disk. The link sits where the service
      // puts its archive.
      symlinkSync('/dev/full', `${folder}.tar.gz`)
      await fill(folder)
    }),
  )
  await expectFailure('no space left on device')

  // The status is "error", but the offer is still known, so this works without another check. The
  // replaced `addVersion` applied to one call only.
  await service.downloadUpdate()
  expect(service.getState().status).toBe('downloaded')
  expect(server.requests.filter(({ path }) => path.endsWith('feed.json')).length).toBe(original)
})

test('a person can try again if the program does not quit', async () => {
  const { service, end, told } = await setUp()
  await service.checkForUpdates()
  await service.downloadUpdate()
  // Only now, since the download above needs real time.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  await service.quitAndInstall()
  // Ignored, because the first request is still open.
  await service.quitAndInstall()
  told()
  expectLogged(/timed out before app quit; allowing retry/)
  // `restart` is called after 250 ms but ends nothing, so the guard fires at 120,000 ms and allows
  // another attempt.
  await vi.advanceTimersByTimeAsync(120_000)
  expect(told()).toEqual(['downloaded'])
  await service.quitAndInstall()
  await vi.advanceTimersByTimeAsync(250)
  // Once for the first request and once for the last.
  expect(end.restart).toHaveBeenCalledTimes(2)
})

test('a copy without a feed never looks for one', async () => {
  const service = new UpdateService({ version: '1.0.0' }, undefined)
  service.initialize({ mayRestart: async () => true, restart: () => {}, quit: () => {} })
  expect(await service.checkForUpdates()).toBe(null)
  expect(service.getState()).toEqual<UpdateState>({ status: 'idle', updatesItself: false, currentVersion: '1.0.0' })
  await expect(service.downloadUpdate()).rejects.toThrow('Update service is not active')
  await expect(service.quitAndInstall()).rejects.toThrow('Update service is not active')
})

test('a program killed while it switches leaves a whole version to start', async () => {
  const installation = new Installation(makeFolder())
  const homes = [await addVersion(installation, '1'), await addVersion(installation, '2')]
  await installation.switchTo(homes[0]!)
  const module = join(import.meta.dirname, '../installation/installation.ts')
  // The child switches between both versions without end. It prints "ready" first, so that the
  // kill comes while it is switching and not while it is loading.
  const script = `
    const { Installation } = await import(${JSON.stringify(module)})
    const installation = new Installation(${JSON.stringify(installation.folder)})
    console.log('ready')
    for (;;) for (const home of ${JSON.stringify(homes)}) await installation.switchTo(home)`
  // Different delays in milliseconds, to hit the switch at different moments.
  for (const delay of [0, 3, 7]) {
    const child = spawn(process.execPath, ['--input-type=module', '-e', script], {
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    await once(child.stdout, 'data')
    setTimeout(() => child.kill('SIGKILL'), delay)
    await once(child, 'exit')
    expect(homes).toContain(installation.current)
  }
})

// In order: spaces are joined, a code that is text isn't taken for an HTTP status, pages are cut
// off in capitals or small letters, data is cut across lines, and 300 characters become 240 and an
// ellipsis.
test.each([
  [
    Object.assign(new Error(), { statusCode: 404, statusMessage: 'Not  Found' }),
    'Update request failed with HTTP 404: Not Found',
  ],
  [Object.assign(new Error('The disk is full'), { code: 'ENOSPC' }), 'The disk is full'],
  ['Refused. <!doctype HTML><p>long</p>', 'Refused.'],
  ['<html>\nlong', 'Unknown update error'],
  ['Failed Data: {"a": 1}\n{"b": 2}', 'Failed'],
  ['x'.repeat(300), `${'x'.repeat(240)}…`],
  [undefined, 'Unknown update error'],
])('an error is told in one short sentence: %s', (error, text) => expect(formatUpdaterError(error)).toBe(text))
