// Parts of a window for tests: a sidebar, a second view with many commands, and a dialog.
import { PanelLeft } from 'lucide-react'

import type { Command } from '../../src/renderer/core/commands/index.ts'
import { useShowModal } from '../../src/renderer/core/modal-host/index.ts'
import { createModal, modalRegistry, type ModalProps } from '../../src/renderer/core/modals/index.ts'
import { navigation } from '../../src/renderer/core/navigation/index.ts'
import {
  Button,
  ConfirmButton,
  DialogContentArea,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  Field,
  FieldLabel,
  IconButton,
  Input,
} from '../../src/renderer/core/ui/index.ts'
import { snapshotRegistry } from '../../src/renderer/core/view-state/index.ts'
import { views } from '../../src/renderer/core/views/index.ts'
import {
  NavButtons,
  Titlebar,
  useWorkspaceLayoutContext,
  workspaceParts,
} from '../../src/renderer/parts/layout/index.ts'

Object.assign(globalThis, { snapshotRegistry })

function Sidebar() {
  const { toggleLeft } = useWorkspaceLayoutContext()
  return (
    <nav aria-label="Places" className="h-full bg-background">
      <div className="flex h-10 items-center px-2">
        <div className="ml-auto flex">
          <NavButtons />
          <IconButton label="Toggle left sidebar" shortcut="toggleLeftSidebar" onClick={toggleLeft}>
            <PanelLeft />
          </IconButton>
        </div>
      </div>
      <Button variant="ghost" onClick={() => navigation.navigate('library', { tab: 'prompts' })}>
        Library
      </Button>
    </nav>
  )
}
workspaceParts.LeftSidebar = Sidebar

const command = (index: number): Command => ({
  id: `task.${index}`,
  label: `Command ${index}`,
  description: '',
  group: 'Test',
  execute: () => void (document.title = `Ran ${index}`),
})
const commands = Array.from({ length: 10_000 }, (_, index) => command(index))

views.library = {
  TitlebarSlot: () => <Titlebar leftSlot="Library" />,
  MainPanel: () => (
    <div className="p-6">
      <h1>Prompts</h1>
      <Input aria-label="Search prompts" />
    </div>
  ),
  commandProvider: () => ({ scopeId: 'task', getCommands: () => commands }),
}

function AddProjectDialog({ mode, onSuccess }: ModalProps<'addProjectModal'>) {
  const openNext = useShowModal('confirmActionModal')
  return (
    <>
      <DialogHeader>
        <DialogTitle>Add project</DialogTitle>
      </DialogHeader>
      <DialogContentArea>
        <Field>
          <FieldLabel>Name</FieldLabel>
          <Input data-autofocus defaultValue={mode} />
        </Field>
      </DialogContentArea>
      <DialogFooter>
        <Button variant="outline" onClick={() => openNext({ title: 'Sure?', description: 'Or not.' })}>
          Next
        </Button>
        <ConfirmButton onClick={() => onSuccess()}>Add</ConfirmButton>
      </DialogFooter>
    </>
  )
}
modalRegistry.addProjectModal = createModal(AddProjectDialog)
