import { beforeEach, expect, test } from 'vitest'

import { projectSettingsSchema, type ProjectSettings } from '#shared/project-settings.ts'
import { err, ok } from '#shared/result.ts'

import { SettingsForm } from './settings-form.ts'

let file: ProjectSettings | Error
let form: SettingsForm
/** Called while the form is being saved. */
let meanwhile: () => void

const settings = (value: object = {}) => projectSettingsSchema.parse({ preservePatterns: ['.env'], ...value })

beforeEach(async () => {
  file = settings({ scripts: { setup: 'npm ci' }, shellSetup: 'nvm use' })
  meanwhile = () => {}
  form = new SettingsForm({
    async read() {
      if (file instanceof Error) throw file
      return structuredClone(file)
    },
    async write(next) {
      meanwhile()
      if (next.worktreeDirectory === '/nowhere')
        return err({ type: 'invalid-worktree-directory', message: 'No such place' })
      file = settings(next)
      return ok()
    },
  })
  await form.load()
})

test('saving writes only the fields that were changed here, and keeps changes by others', async () => {
  form.change('shellSetup', 'source .envrc')
  form.change('tmux', true)
  form.change('tmux', false)
  file = settings({ scripts: { setup: 'npm ci', run: 'npm start' }, tmux: true })
  expect(await form.save()).toBe(true)
  expect(file).toMatchObject({
    scripts: { setup: 'npm ci', run: 'npm start' },
    tmux: true,
    shellSetup: 'source .envrc',
  })
  expect(form.values).toMatchObject({ scriptRun: 'npm start', tmux: true })
  expect([form.isDirty, form.isSaved]).toEqual([false, true])
})

test('text that is typed during a save stays, and is saved next time', async () => {
  form.change('shellSetup', 'a')
  meanwhile = () => form.change('shellSetup', 'ab')
  await form.save()
  expect([file, form.values?.shellSetup, form.isDirty, form.isSaved]).toMatchObject([
    { shellSetup: 'a' },
    'ab',
    true,
    false,
  ])
  meanwhile = () => {}
  await form.save()
  expect(file).toMatchObject({ shellSetup: 'ab' })
})

test('a change that the file already has is none, as after a save during which the window closed', async () => {
  const changes = { shellSetup: 'nvm use', scriptRun: 'npm start' }
  form.restoreChanges(changes)
  expect(form.changes).toEqual({ scriptRun: 'npm start' })
  file = settings({ scripts: { run: 'npm start' } })
  await form.load()
  expect(form.isDirty).toBe(false)
})

test('a failed save shows the error and keeps the typed text', async () => {
  form.change('worktreeDirectory', '/nowhere')
  expect(await form.save()).toBe(false)
  expect(form.saveError).toEqual({ message: 'No such place', field: 'worktreeDirectory' })
  form.change('worktreeDirectory', '')
  expect([form.saveError, form.isDirty]).toEqual([undefined, false])
  form.change('provisionCommand', './up.sh')
  await form.save()
  expect(form.saveError?.field).toBe('terminateCommand')
  form.discard()

  form.change('remote', 'upstream')
  file = new Error('Unexpected token')
  await form.save()
  expect([form.saveError?.message, form.values?.remote]).toEqual([
    ".tolvan.json can't be read: Unexpected token",
    'upstream',
  ])
  expect(file).toBeInstanceOf(Error)
})

test('empty scripts are no change, and patterns are stored as a list', async () => {
  const rows = [{ name: '', command: '' }]
  form.change('customScripts', rows)
  expect([form.isDirty, form.values?.customScripts]).toEqual([false, rows])
  form.change('customScripts', [{ name: 'Seed', command: 'npm run seed' }, ...rows])
  form.change('preservePatterns', ' .env \n\n*.pem\n')
  await form.save()
  expect(file).toMatchObject({
    customScripts: [{ name: 'Seed', command: 'npm run seed' }],
    preservePatterns: ['.env', '*.pem'],
  })
})

test('a custom script without its name or command is not saved', async () => {
  const seed = { name: 'Seed', command: 'npm run seed' }
  form.change('customScripts', [seed, { name: 'Half', command: '' }])
  expect(await form.save()).toBe(false)
  expect(form.saveError).toEqual({ message: 'The script "Half" needs a command', field: 'customScripts' })
  form.change('customScripts', [seed, { name: ' ', command: 'true' }])
  expect(await form.save()).toBe(false)
  expect(form.saveError).toEqual({ message: 'A custom script needs a name', field: 'customScripts' })
  expect(file).not.toHaveProperty('customScripts')
})
