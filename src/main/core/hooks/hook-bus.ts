import { log } from '../log/index.ts'
import { HookCore } from './hook-core.ts'

/** A hook bus of its own for one kind of thing, such as tasks; failures of its listeners are logged under its name. */
export class HookBus<Hooks extends { [K in keyof Hooks]: (...args: never[]) => unknown }> extends HookCore<Hooks> {
  constructor(name: string) {
    super((hook, context) => log.error(`${name}: ${hook} hook error`, context))
  }

  /** Only for the service that owns the things: tells everybody else, and waits for nobody. */
  _emit<K extends keyof Hooks>(hook: K, ...args: Parameters<Hooks[K]>): void {
    this.callHookBackground(hook, ...args)
  }
}
