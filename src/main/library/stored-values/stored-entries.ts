import { isJsonObject } from '../../agents/config-files/index.ts'
import { StoredValue } from './stored-value.ts'

/** Stored values that each have a name. They are read one by one, so that an invalid one does not hide the others. */
export class StoredEntries extends StoredValue<Record<string, unknown>> {
  constructor(key: string) {
    super(key, isJsonObject, () => ({}))
  }

  set(name: string, entry: unknown): void {
    this.change(all => ({ ...all, [name]: entry }))
  }

  delete(name: string): void {
    if (!Object.hasOwn(this.get(), name)) return
    this.change(all => Object.fromEntries(Object.entries(all).filter(([each]) => each !== name)))
  }
}
