import { useEffect, useRef } from 'react'

import { createMenuButton } from '../../../shell/page/index.ts'
import logoDark from './logo-dark.svg'
import logoLight from './logo-light.svg'

export function FirstPage() {
  const bar = useRef<HTMLElement>(null)
  useEffect(() => {
    bar.current?.replaceChildren(createMenuButton())
  }, [])
  return (
    <div className="flex h-full flex-col bg-background-1">
      <header ref={bar} className="flex h-10 items-center px-2" />
      <main className="flex grow flex-col items-center justify-center gap-2 pb-10">
        <img className="mb-4 dark:hidden" src={logoLight} alt="Tolvan" />
        <img className="mb-4 hidden dark:block" src={logoDark} alt="Tolvan" />
        <h1 className="text-title font-medium">Agentic Development Environment</h1>
      </main>
    </div>
  )
}
