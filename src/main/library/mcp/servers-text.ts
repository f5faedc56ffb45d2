import { stringify } from 'smol-toml'

import { ConfigText, isJsonObject } from '../../agents/config-files/index.ts'

/** A server as an agent writes it. */
export type Entry = Record<string, unknown>

/** How a file lists servers: under one key at its top. */
export interface ServersFormat {
  isToml: boolean
  key: string
}

/** The text of a file that lists servers, among other settings of the person. */
export class ServersText {
  /** The entries by name. */
  readonly servers: Map<string, unknown>
  /** False for a text without a list, which is not the same as an empty one. */
  readonly hasList: boolean
  readonly #config: ConfigText
  readonly #format: ServersFormat

  /** Throws when the text cannot be changed safely. */
  constructor(text: string, format: ServersFormat) {
    const { isToml, key } = format
    this.#format = format
    this.#config = new ConfigText(text, isToml ? 'toml' : 'jsonc')
    const { value } = this.#config
    this.hasList = Object.hasOwn(value, key)
    const list = this.hasList ? value[key] : {}
    if (!isJsonObject(list)) throw new Error(`"${key}" does not contain a list of servers`)
    this.servers = new Map(Object.entries(list))
  }

  /**
   * Returns the text with other servers. An undefined entry removes the server, and all that is not named stays. An
   * empty list is removed too if `keepsEmptyList` is false.
   */
  withServers(changes: Map<string, unknown>, keepsEmptyList: boolean): string {
    const { isToml, key } = this.#format
    const servers = [...new Map([...this.servers, ...changes])].filter(([, entry]) => entry !== undefined)
    const isListed = servers.length > 0 || (this.hasList && keepsEmptyList)
    const value = { ...this.#config.value, [key]: isListed ? Object.fromEntries(servers) : undefined }
    try {
      return this.#config.withValue(value)
    } catch (error) {
      if (!isToml) throw error
      // Some ways to write tables allow no other lines beside them. All settings stay, but comments are lost.
      return stringify(value, { numbersAsFloat: true })
    }
  }
}
