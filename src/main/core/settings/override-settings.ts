import type { z } from 'zod'

import type { ChangedSetting, SettingWithMeta } from '#shared/settings.ts'

import {
  computeDelta,
  dropInvalid,
  type Fields,
  isRecord,
  mergeDeep,
  readStored,
  unlessEmpty,
  validate,
  writeStored,
} from './stored-settings.ts'

interface Options<Item> {
  /** Where the changes of all items are stored. */
  rowKey: ChangedSetting
  defaults: Readonly<Record<string, Item>>
  schema: z.ZodType<Item>
}

/** Settings of known items, by id. Only the fields that a person has changed are stored. */
export class OverrideSettings<Item extends object> {
  readonly #options: Options<Item>

  constructor(options: Options<Item>) {
    this.#options = options
  }

  getAll(): Record<string, Item> {
    const changes = this.#changes()
    const ids = new Set([...Object.keys(this.#options.defaults), ...Object.keys(changes)])
    return Object.fromEntries([...ids].map(id => [id, this.#merge(id, changes)]))
  }

  getItem(id: string): Item | undefined {
    return this.getAll()[id]
  }

  getItemWithMeta(id: string): SettingWithMeta<Item> | null {
    const defaults = this.#options.defaults[id]
    if (!defaults) return null
    const changes = this.#changes()
    const overrides = computeDelta(changes[id] ?? {}, defaults as Fields)
    return { value: this.#merge(id, changes), defaults, overrides: overrides as Partial<Item> }
  }

  /** Stores the item's whole configuration. Fields that are missing in it return to their defaults. */
  updateItem(id: string, config: Item): void {
    const { schema, defaults } = this.#options
    const valid = validate(schema, config, `The configuration of "${id}"`)
    this.#write(id, unlessEmpty(computeDelta(valid as Fields, defaults[id] ?? {})))
  }

  resetItem(id: string): void {
    this.#write(id, undefined)
  }

  resetAll(): void {
    writeStored(this.#options.rowKey, undefined)
  }

  #changes(): Record<string, Fields> {
    const { rowKey, schema, defaults } = this.#options
    const stored = readStored(rowKey)
    if (!isRecord(stored)) return {}
    const valid = Object.entries(stored).map(([id, changes]) => {
      return [id, dropInvalid(schema, defaults[id] ?? {}, changes, `The stored configuration of "${id}"`) ?? {}]
    })
    return Object.fromEntries(valid) as Record<string, Fields>
  }

  #merge(id: string, changes: Record<string, Fields>): Item {
    return mergeDeep(this.#options.defaults[id] ?? {}, changes[id] ?? {}) as Item
  }

  #write(id: string, itemChanges: Fields | undefined): void {
    const { [id]: _, ...others } = this.#changes()
    writeStored(this.#options.rowKey, unlessEmpty(itemChanges ? { ...others, [id]: itemChanges } : others))
  }
}
