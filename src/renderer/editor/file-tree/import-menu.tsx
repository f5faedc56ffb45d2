import { Upload } from 'lucide-react'
import { useRef } from 'react'

import { rpc } from '../../core/rpc/index.ts'
import { toastFailure } from '../../core/toast/index.ts'
import {
  Button,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '../../core/ui/index.ts'
import type { FileTreeView } from './file-tree-view.ts'

/** Copies local files into the task's folder. */
export function ImportMenu({ view }: { view: FileTreeView }) {
  const picker = useRef<HTMLInputElement>(null)
  const opener = useRef<HTMLButtonElement>(null)
  const importFiles = async (files: readonly File[]) => {
    const paths = await Promise.all(files.map(file => window.tolvan.getPathForFile(file)))
    const lost = files.find((_, index) => paths[index] === '')
    if (lost) toastFailure(`Failed to import ${lost.name}`, 'Its place on this machine is not known.')
    await view.importPaths(paths.filter(path => path !== ''))
  }
  const importFolder = async () => {
    try {
      const texts = { title: 'Import folder', message: 'Choose a folder to copy into this task' }
      const path = await rpc.app.openSelectDirectoryDialog(texts)
      // The menu that opened the dialog is gone, so the focus returns to its button.
      if (document.activeElement === document.body) opener.current?.focus()
      if (path) await view.importPaths([path])
    } catch (error) {
      toastFailure('Failed to choose a folder', error)
    }
  }
  return (
    <>
      <input
        ref={picker}
        type="file"
        multiple
        hidden
        aria-label="Files to import"
        onChange={({ currentTarget }) => {
          void importFiles([...(currentTarget.files ?? [])])
          // Allows picking the same file again.
          currentTarget.value = ''
        }}
      />
      <DropdownMenu>
        <DropdownMenuTrigger
          aria-label="Import"
          title="Import"
          render={
            <Button ref={opener} variant="ghost" size="icon-sm">
              <Upload />
            </Button>
          }
        />
        <DropdownMenuContent align="end">
          <DropdownMenuItem onClick={() => picker.current?.click()}>Import files</DropdownMenuItem>
          <DropdownMenuItem onClick={() => void importFolder()}>Import folder</DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
    </>
  )
}
