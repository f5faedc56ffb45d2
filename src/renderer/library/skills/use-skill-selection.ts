import { useCallback, useState } from 'react'

import { useInstall } from './skill-changes.ts'

export type SkillSelection = ReturnType<typeof useSkillSelection>

/** The skills that the person has ticked, in that order. They stay ticked while others are shown. */
export function useSkillSelection() {
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set())
  const [isInstalling, setInstalling] = useState(false)
  const { installAll } = useInstall()
  const toggle = useCallback(
    (id: string) =>
      setSelected(before =>
        before.has(id) ? new Set([...before].filter(each => each !== id)) : new Set([...before, id]),
      ),
    [],
  )
  return {
    selected,
    isInstalling,
    toggle,
    toggleAll: (ids: string[]) => setSelected(before => new Set(ids.every(id => before.has(id)) ? [] : ids)),
    installSelected: async () => {
      if (selected.size === 0 || isInstalling) return
      setInstalling(true)
      await installAll([...selected])
      setInstalling(false)
      // Others may have been ticked meanwhile.
      setSelected(before => new Set([...before].filter(id => !selected.has(id))))
    },
  }
}
