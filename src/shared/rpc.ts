type Leaf = string | number | boolean | null | undefined | void
// oxlint-disable-next-line typescript/no-explicit-any -- any handler, whatever its arguments
type Handler = (...args: any[]) => unknown

/**
 * `T` after its transfer between the processes. Everything that would be lost (functions, dates, errors, buffers) becomes
 * `never`.
 */
export type Plain<T> = unknown extends T
  ? T
  : T extends Leaf
    ? T
    : T extends Handler | Date | RegExp | Map<unknown, unknown> | Set<unknown> | ArrayBuffer | ArrayBufferView
      ? never
      : T extends Error
        ? // A `Failure` with a name has all members of an error.
          'type' extends keyof T
          ? { [K in keyof T]: Plain<T[K]> }
          : never
        : { [K in keyof T]: Plain<T[K]> }

type PlainHandlers<T> = {
  [K in keyof T]: T[K] extends (...args: infer A) => infer R
    ? (...args: Plain<A>) => Plain<Awaited<R>> | Promise<Plain<Awaited<R>>>
    : never
}

export type Controller = Record<string, Handler>
export type Router = Record<string, Controller>

/** Marks a record of request handlers. Handlers that take or return anything but plain data do not compile. */
export function createRPCController<T extends Controller>(controller: T & PlainHandlers<T>): T {
  return controller
}

export function createRPCRouter<T extends Router>(router: T): T {
  return router
}

/** A router as the window sees it: the same methods, but each returns a promise. */
export type RPCClient<R extends Router> = {
  [N in keyof R]: {
    [M in keyof R[N]]: (...args: Parameters<R[N][M]>) => Promise<Awaited<ReturnType<R[N][M]>>>
  }
}
