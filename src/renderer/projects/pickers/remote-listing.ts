import { useCallback, useEffect, useRef, useState } from 'react'

import { errorMessage } from '#shared/error-message.ts'
import type { RemoteFolder } from '#shared/ssh.ts'

import { rpc } from '../../core/rpc/index.ts'

/** Each listing is a request to the host, so a person who is typing gets one only after a pause. */
const TYPING_MS = 250

const HOME = '~'

interface Listing extends RemoteFolder {
  isLoading: boolean
  error?: string
}

/** Lists folders on an SSH host. The entries always belong to the returned path. Ignores answers to earlier requests. */
export function useRemoteListing(connectionId: string | undefined) {
  const [listing, setListing] = useState<Listing>({ path: '', entries: [], isLoading: false })
  const [home, setHome] = useState<string>()
  const latest = useRef(0)
  const asked = useRef<string>(undefined)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)

  const list = useCallback(
    (wanted: string, delayMs = 0) => {
      const place = wanted || HOME
      clearTimeout(timer.current)
      const question = ++latest.current
      const show = (answer: Listing) => question === latest.current && setListing(answer)
      asked.current = place
      if (!connectionId) return
      setListing(known => ({ ...known, isLoading: true }))
      const ask = async () => {
        try {
          const folder = await rpc.ssh.listFiles({ connectionId, path: place })
          if (place === HOME) setHome(folder.path)
          show({ ...folder, isLoading: false })
        } catch (error) {
          const reason = errorMessage(error) || 'Failed to list directory'
          show({ path: place, entries: [], isLoading: false, error: reason })
        }
      }
      if (delayMs === 0) void ask()
      else timer.current = setTimeout(() => void ask(), delayMs)
    },
    [connectionId],
  )
  useEffect(() => () => clearTimeout(timer.current), [])

  /** Lists the folder in which the person types a name. With `anew`, also if it is the one that was listed last. */
  const follow = useCallback(
    (typed: string, anew = false) => {
      const folder = typed.slice(0, typed.lastIndexOf('/')) || (typed.startsWith('/') ? '/' : HOME)
      if (anew || folder !== asked.current) list(folder, TYPING_MS)
    },
    [list],
  )
  return { ...listing, home, list, follow }
}
