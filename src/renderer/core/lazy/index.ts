import { lazy, type ComponentType, type LazyExoticComponent } from 'react'

// oxlint-disable-next-line typescript/no-explicit-any -- any component, whatever its properties
type AnyComponent = ComponentType<any>

/** A component whose code is fetched when it is first shown: `lazily(() => import('./page.tsx'), 'Page')`. */
export function lazily<M, K extends keyof M>(
  load: () => Promise<M>,
  name: K,
): LazyExoticComponent<Extract<M[K], AnyComponent>> {
  return lazy(async () => ({ default: (await load())[name] as Extract<M[K], AnyComponent> }))
}
