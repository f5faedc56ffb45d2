import { Combobox as BaseCombobox } from '@base-ui/react/combobox'
import {
  Archive,
  ChevronDown,
  ChevronRight,
  Copy,
  Folder,
  GitBranch,
  ListFilter,
  Pencil,
  Pin,
  Trash2,
} from 'lucide-react'
import { useState } from 'react'

import { toast } from '../../../src/renderer/core/toast/index.ts'
import {
  Button,
  Collapsible,
  CollapsibleContent,
  CollapsibleTrigger,
  Combobox,
  ComboboxContent,
  ComboboxEmpty,
  ComboboxInput,
  ComboboxList,
  ComboboxTrigger,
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
  FieldBox,
  FieldGroup,
  FieldLabel,
  FieldLegend,
  FieldSet,
  Input,
  MicroLabel,
  Popover,
  PopoverContent,
  PopoverTrigger,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
  Switch,
  Textarea,
  ToggleGroup,
  ToggleGroupItem,
} from '../../../src/renderer/core/ui/index.ts'
import { branchItem } from './controls.tsx'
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
            <DropdownMenu>
              <DropdownMenuTrigger className="-ml-2 px-2" render={<Button variant="ghost" size="xs" />}>
                <Folder className="size-3.5" /> lantern <ChevronDown />
              </DropdownMenuTrigger>
              <DropdownMenuContent>
                <DropdownMenuItem>lantern</DropdownMenuItem>
                <DropdownMenuItem>kettle-api</DropdownMenuItem>
              </DropdownMenuContent>
            </DropdownMenu>
            <ChevronRight className="size-3 text-foreground-passive" />
            <DialogTitle>Create task</DialogTitle>
          </DialogHeader>
          <DialogContentArea>
            <ToggleGroup aria-label="Start from" defaultValue={['branch']} className="flex w-full *:flex-1">
              <ToggleGroupItem value="branch">From Branch</ToggleGroupItem>
              <ToggleGroupItem value="issue">From Issue</ToggleGroupItem>
              <ToggleGroupItem value="pull">From Pull Request</ToggleGroupItem>
            </ToggleGroup>
            <FieldGroup className="pt-2">
              <FieldBox>
                <Combobox items={['main', 'next']} defaultValue="main">
                  <ComboboxTrigger aria-label="From Branch" className="h-13">
                    <span className="flex flex-col">
                      <MicroLabel>From Branch</MicroLabel>
                      <span className="flex items-center gap-2">
                        <GitBranch className="text-foreground-passive" /> <BaseCombobox.Value />
                      </span>
                    </span>
                  </ComboboxTrigger>
                  <ComboboxContent aria-label="Branches">
                    <ComboboxInput aria-label="Search branches" placeholder="Search branches..." showTrigger={false} />
                    <ComboboxEmpty>No branch has this name</ComboboxEmpty>
                    <ComboboxList>{branchItem}</ComboboxList>
                  </ComboboxContent>
                </Combobox>
                <Collapsible>
                  <CollapsibleTrigger className="group flex h-8 w-full items-center gap-2 px-3 text-small text-foreground-muted focus-visible:-outline-offset-2">
                    <ChevronRight className="size-3 transition-[rotate] group-data-panel-open:rotate-90" />
                    Should create and push feature branch
                  </CollapsibleTrigger>
                  <CollapsibleContent>
                    <Field orientation="horizontal" className="px-3 pt-1 pb-3">
                      <Switch size="sm" />
                      <FieldLabel className="text-small font-normal">Push it right away</FieldLabel>
                    </Field>
                  </CollapsibleContent>
                </Collapsible>
              </FieldBox>
              <Field>
                <FieldLabel>Task name</FieldLabel>
                <Input defaultValue="quiet-harbour" data-autofocus />
              </Field>
              <FieldSet>
                <FieldLegend variant="label">Initial Conversation</FieldLegend>
                <FieldBox>
                  <Select defaultValue="Birch">
                    <SelectTrigger aria-label="Agent">
                      <SelectValue />
                    </SelectTrigger>
                    <SelectContent>
                      <SelectItem value="Birch">Birch</SelectItem>
                      <SelectItem value="Alder">Alder</SelectItem>
                    </SelectContent>
                  </Select>
                  <Textarea
                    aria-label="Prompt"
                    placeholder="Start with a prompt… (optional)"
                    className="min-h-24 py-2"
                  />
                </FieldBox>
              </FieldSet>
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
