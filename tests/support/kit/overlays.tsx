import { Archive, ChevronRight, Copy, ListFilter, Pencil, Pin, Trash2 } from 'lucide-react'
import { useState } from 'react'

import { toast } from '../../../src/renderer/core/toast/index.ts'
import {
  Button,
  Collapsible,
  CollapsibleContent,
  CollapsibleTrigger,
  ConfirmButton,
  ContextMenu,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuSeparator,
  ContextMenuTrigger,
  Dialog,
  DialogContent,
  DialogContentArea,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuGroup,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
  Field,
  FieldGroup,
  FieldLabel,
  Input,
  Popover,
  PopoverContent,
  PopoverTrigger,
  Switch,
  Textarea,
} from '../../../src/renderer/core/ui/index.ts'
import { Row, Section } from './section.tsx'

export function Menus() {
  const [sort, setSort] = useState('updated')
  const [merged, setMerged] = useState(true)
  return (
    <Section title="Menus">
      <Row>
        <DropdownMenu>
          <DropdownMenuTrigger render={<Button variant="outline" size="sm" />}>
            <ListFilter /> Sort and filter
          </DropdownMenuTrigger>
          <DropdownMenuContent className="w-52">
            <DropdownMenuGroup>
              <DropdownMenuLabel>Sort by</DropdownMenuLabel>
              <DropdownMenuRadioGroup value={sort} onValueChange={setSort}>
                <DropdownMenuRadioItem value="updated">Last activity</DropdownMenuRadioItem>
                <DropdownMenuRadioItem value="created">Date created</DropdownMenuRadioItem>
              </DropdownMenuRadioGroup>
            </DropdownMenuGroup>
            <DropdownMenuSeparator />
            <DropdownMenuCheckboxItem checked={merged} onCheckedChange={setMerged}>
              Show merged tasks
            </DropdownMenuCheckboxItem>
            <DropdownMenuSub>
              <DropdownMenuSubTrigger>Group by</DropdownMenuSubTrigger>
              <DropdownMenuSubContent>
                <DropdownMenuItem>Project</DropdownMenuItem>
                <DropdownMenuItem>Status</DropdownMenuItem>
              </DropdownMenuSubContent>
            </DropdownMenuSub>
            <DropdownMenuSeparator />
            <DropdownMenuItem variant="destructive">
              <Trash2 /> Remove filters
            </DropdownMenuItem>
          </DropdownMenuContent>
        </DropdownMenu>
      </Row>
      <ContextMenu>
        <ContextMenuTrigger className="flex h-8 items-center rounded-control bg-hover px-2 text-foreground-muted">
          Press the right button here
        </ContextMenuTrigger>
        <ContextMenuContent>
          <ContextMenuItem>
            <Pin /> Pin task
          </ContextMenuItem>
          <ContextMenuItem>
            <Pencil /> Rename
          </ContextMenuItem>
          <ContextMenuItem disabled>
            <Archive /> Archive
          </ContextMenuItem>
          <ContextMenuItem>
            <Copy /> Copy branch name
          </ContextMenuItem>
          <ContextMenuSeparator />
          <ContextMenuItem variant="destructive">
            <Trash2 /> Delete
          </ContextMenuItem>
        </ContextMenuContent>
      </ContextMenu>
    </Section>
  )
}

export function Popups() {
  return (
    <Section title="Popovers and toasts">
      <Row>
        <Popover>
          <PopoverTrigger render={<Button variant="outline" size="sm" />}>Task details</PopoverTrigger>
          <PopoverContent aria-label="Task details">
            <div>
              <div className="text-small text-foreground-passive">Task</div>
              <div className="font-medium">fix-session-refresh</div>
            </div>
            <Button variant="outline" size="sm">
              Open in Terminal
            </Button>
          </PopoverContent>
        </Popover>
        <Button variant="outline" size="sm" onClick={() => toast({ title: 'Branch name copied' })}>
          Copy
        </Button>
        <Button
          variant="outline"
          size="sm"
          onClick={() =>
            toast({
              title: 'Cannot add project',
              description: 'Drop a folder to add it as a project.',
              variant: 'destructive',
              action: { label: 'Pick a folder', onClick: () => {} },
            })
          }
        >
          Fail
        </Button>
      </Row>
      <Collapsible className="rounded-control border">
        <CollapsibleTrigger className="group flex h-8 w-full items-center gap-2 rounded-control px-2 text-small text-foreground-muted">
          <ChevronRight className="size-3.5 transition-[rotate] group-data-panel-open:rotate-90" />
          Create and push a feature branch
        </CollapsibleTrigger>
        <CollapsibleContent>
          <p className="px-8 pb-2 text-small text-foreground-passive">The branch is named after the task.</p>
        </CollapsibleContent>
      </Collapsible>
    </Section>
  )
}

export function Dialogs() {
  const [created, setCreated] = useState(0)
  const [creating, setCreating] = useState(false)
  const [deleting, setDeleting] = useState(false)
  return (
    <Section title="Dialogs">
      <Row>
        <Button variant="outline" size="sm" onClick={() => setCreating(true)}>
          Create task
        </Button>
        <Button variant="outline" size="sm" onClick={() => setDeleting(true)}>
          Delete task
        </Button>
        <span role="status" className="text-small text-foreground-muted">
          {created > 0 && `Created ${created}`}
        </span>
      </Row>
      <Dialog open={creating} onOpenChange={setCreating}>
        <DialogContent>
          <DialogHeader>
            <DialogTitle>Create task</DialogTitle>
          </DialogHeader>
          <DialogContentArea>
            <FieldGroup>
              <Field>
                <FieldLabel>Task name</FieldLabel>
                <Input defaultValue="quiet-harbour" data-autofocus />
              </Field>
              <Field>
                <FieldLabel>Initial conversation</FieldLabel>
                <Textarea placeholder="Start with a prompt… (optional)" />
              </Field>
              <Field orientation="horizontal">
                <Switch />
                <FieldLabel className="font-normal">Dangerously skip permissions</FieldLabel>
              </Field>
            </FieldGroup>
          </DialogContentArea>
          <DialogFooter>
            <ConfirmButton
              onClick={() => {
                setCreated(created + 1)
                setCreating(false)
              }}
            >
              Create
            </ConfirmButton>
          </DialogFooter>
        </DialogContent>
      </Dialog>
      <Dialog open={deleting} onOpenChange={setDeleting}>
        <DialogContent className="sm:max-w-xs">
          <DialogHeader showCloseButton={false}>
            <DialogTitle>Delete task</DialogTitle>
          </DialogHeader>
          <DialogContentArea>
            <DialogDescription>
              “offline-drafts” will be permanently deleted. This action cannot be undone.
            </DialogDescription>
          </DialogContentArea>
          <DialogFooter>
            <Button variant="outline" onClick={() => setDeleting(false)}>
              Cancel
            </Button>
            <ConfirmButton variant="destructive" onClick={() => setDeleting(false)}>
              Delete
            </ConfirmButton>
          </DialogFooter>
        </DialogContent>
      </Dialog>
    </Section>
  )
}
