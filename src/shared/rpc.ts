type Leaf = string | number | boolean | null | undefined | void
// oxlint-disable-next-line typescript/no-explicit-any -- any handler, whatever its arguments
type Handler = (...args: any[]) => unknown

/** `T` as it crosses between the processes; what would be lost on the way (functions, dates, buffers) becomes `never`. */
export type Plain<T> = unknown extends T
  ? T
  : T extends Leaf
    ? T
    : T extends Handler | Date | RegExp | Error | Map<unknown, unknown> | Set<unknown> | ArrayBuffer | ArrayBufferView
      ? never
      : { [K in keyof T]: Plain<T[K]> }

type PlainHandlers<T> = {
  [K in keyof T]: T[K] extends (...args: infer A) => infer R
    ? (...args: Plain<A>) => Plain<Awaited<R>> | Promise<Plain<Awaited<R>>>
    : never
}

export type Controller = Record<string, Handler>
export type Router = Record<string, Controller>

/** Marks a record of request handlers. A handler that takes or returns anything but plain data does not compile. */
export function createRPCController<T extends Controller>(controller: T & PlainHandlers<T>): T {
  return controller
}

export function createRPCRouter<T extends Router>(router: T): T {
  return router
}

/** The window's view of a router: the same methods, each answering with a promise. */
export type RPCClient<R extends Router> = {
  [N in keyof R]: {
    [M in keyof R[N]]: (...args: Parameters<R[N][M]>) => Promise<Awaited<ReturnType<R[N][M]>>>
  }
}
