import { log } from '../log/index.ts'
import { HookCore } from './hook-core.ts'

/** The hook bus for one kind of thing, such as tasks. Errors of its listeners are logged under `name`. */
export class HookBus<Hooks extends { [K in keyof Hooks]: (...args: never[]) => unknown }> extends HookCore<Hooks> {
  constructor(name: string) {
    super((hook, context) => log.error(`${name}: ${hook} hook error`, context))
  }

  /** Only for the service that owns the bus. Does not wait for the listeners. */
  _emit<K extends keyof Hooks>(hook: K, ...args: Parameters<Hooks[K]>): void {
    this.callHookBackground(hook, ...args)
  }
}
