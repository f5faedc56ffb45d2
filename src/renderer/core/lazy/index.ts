import { createElement, use, type ComponentType } from 'react'

// oxlint-disable-next-line typescript/no-explicit-any -- any component, whatever its properties
type AnyComponent = ComponentType<any>

/** How to fetch the code of each component that was made by `lazily`. */
const loaders = new WeakMap<AnyComponent, () => Promise<void>>()

/** A component whose code is fetched when it is first shown: `lazily(() => import('./page.tsx'), 'Page')`. */
export function lazily<M, K extends keyof M>(load: () => Promise<M>, name: K): Extract<M[K], AnyComponent> {
  let component: AnyComponent | undefined
  let loading: Promise<void> | undefined
  const fetch = () => (loading ??= load().then(module => void (component = module[name] as AnyComponent)))
  // React's own `lazy` waits also for code that is there already, and then draws 300 ms late.
  const Lazy = (props: object) => {
    if (!component) use(fetch())
    return component && createElement(component, props)
  }
  loaders.set(Lazy, fetch)
  return Lazy as Extract<M[K], AnyComponent>
}

/** Resolves when a component can be drawn at once. Always the same promise, so that React can `use` it. */
export function preload(component: AnyComponent): Promise<void> {
  return loaders.get(component)?.() ?? READY
}

const READY = Promise.resolve()
