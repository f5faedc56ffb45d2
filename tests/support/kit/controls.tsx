/*
 * Draws the basic controls in their variants, sizes and states, grouped into sections. Controls
 * with a default value keep their own state, while the "Start from" toggle and the form hold
 * theirs in React state here. The pickers draw on option lists at module level and share one name
 * filter, and both branch pickers use the same function to draw a row.
 */
import { Combobox as BaseCombobox } from '@base-ui/react/combobox'
import { GitBranch, Globe, Plus, Search, Settings2, Trash2 } from 'lucide-react'
import { useState } from 'react'

import {
  Button,
  Checkbox,
  Combobox,
  ComboboxChip,
  ComboboxChips,
  ComboboxChipsInput,
  ComboboxCollection,
  ComboboxContent,
  ComboboxEmpty,
  ComboboxGroup,
  ComboboxInput,
  ComboboxItem,
  ComboboxLabel,
  ComboboxList,
  ComboboxTrigger,
  ConfirmButton,
  Field,
  FieldDescription,
  FieldError,
  FieldGroup,
  FieldLabel,
  FieldLegend,
  FieldSet,
  IconButton,
  Input,
  InputGroup,
  InputGroupAddon,
  InputGroupButton,
  InputGroupInput,
  Label,
  RadioGroup,
  RadioGroupItem,
  SearchInput,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
  Spinner,
  SplitButton,
  Switch,
  Textarea,
  ToggleGroup,
  ToggleGroupItem,
  useComboboxAnchor,
} from '../../../src/renderer/core/ui/index.ts'
import { Row, Section } from './section.tsx'

/**
 * COMMIT is declared further down as a const. That works because this body first runs at render
 * time, when the whole module has been evaluated; reading COMMIT at module level up here would
 * throw.
 */
export function Buttons() {
  return (
    <Section title="Buttons">
      <Row>
        <Button>Create</Button>
        <Button variant="outline">Cancel</Button>
        <Button variant="ghost">Skip</Button>
        <Button variant="link">Reconnect</Button>
      </Row>
      <Row>
        <Button variant="secondary">Quiet</Button>
        <Button variant="destructive">
          <Trash2 /> Delete
        </Button>
        <Button variant="outline" disabled>
          <Spinner size="sm" /> Saving…
        </Button>
      </Row>
      <Row>
        <Button variant="outline" size="lg">
          Large
        </Button>
        <Button variant="outline">Normal</Button>
        <Button variant="outline" size="sm">
          Small
        </Button>
        <Button variant="outline" size="xs">
          <Plus /> Tiny
        </Button>
      </Row>
      <Row>
        <SplitButton size="sm" actions={COMMIT} />
        <SplitButton size="sm" variant="outline" actions={COMMIT} defaultValue="commit-push" />
      </Row>
      <Row>
        <IconButton label="Settings" shortcut="settings">
          <Settings2 />
        </IconButton>
        <IconButton label="New task" size="icon-xs">
          <Plus />
        </IconButton>
        <IconButton label="Open in browser" variant="outline" size="icon-sm">
          <Globe />
        </IconButton>
        <Button size="sm" disabled>
          Disabled
        </Button>
      </Row>
    </Section>
  )
}

/**
 * Both split buttons in Buttons share these actions. The second button starts on commit-push
 * through its defaultValue, which has to stay in step with the value here. Just one entry has a
 * description, so entries with and without one can be compared.
 */
const COMMIT = [
  { value: 'commit', label: 'Commit', action: () => {} },
  {
    value: 'commit-push',
    label: 'Commit & Push',
    description: 'Sends the branch to its remote right after the commit',
    // The actions do nothing, so pressing a split button on this page has no effect outside the
    // button.
    action: () => {},
  },
]

export function Choices() {
  // The toggle group works with an array of pressed values even when one is pressed. Whatever
  // array it reports is stored as it is, so an empty one means that no item is pressed.
  const [mode, setMode] = useState(['branch'])
  // The first group is controlled by mode, the second runs on its own from defaultValue. A Label
  // wrapped around a checkbox both names it and makes the text clickable; the switches and the
  // checkbox without visible text need an aria-label instead.
  return (
    <Section title="Choices">
      <ToggleGroup aria-label="Start from" value={mode} onValueChange={setMode} className="flex w-full *:flex-1">
        <ToggleGroupItem value="branch">Branch</ToggleGroupItem>
        <ToggleGroupItem value="issue">Issue</ToggleGroupItem>
        <ToggleGroupItem value="pull">Pull request</ToggleGroupItem>
      </ToggleGroup>
      <Row>
        <ToggleGroup aria-label="State" size="sm" defaultValue={['open']}>
          <ToggleGroupItem value="open">Open</ToggleGroupItem>
          <ToggleGroupItem value="closed">Closed</ToggleGroupItem>
        </ToggleGroup>
        <Switch aria-label="On" defaultChecked />
        <Switch aria-label="Off" />
        <Switch aria-label="Small" size="sm" defaultChecked />
        <Switch aria-label="Disabled" disabled defaultChecked />
      </Row>
      <Row className="gap-4">
        <Label>
          <Checkbox defaultChecked /> Staged
        </Label>
        <Label>
          <Checkbox indeterminate /> Some
        </Label>
        <Label>
          <Checkbox /> None
        </Label>
        <Checkbox aria-label="Disabled" disabled defaultChecked />
      </Row>
    </Section>
  )
}

/**
 * Nothing here validates. The Port field is invalid because the prop and its message are written
 * out by hand to match the default 70000, which is above 65535; typing 80 into it leaves the error
 * in place.
 */
export function Fields() {
  // The address group shows the scheme in an addon outside the input, so the value of the input is
  // just "localhost:5173". The icon button at its end has no text and gets its name from
  // aria-label.
  return (
    <Section title="Fields">
      <SearchInput aria-label="Search tasks" placeholder="Search tasks..." />
      <FieldGroup className="mt-2">
        <Field>
          <FieldLabel>Host</FieldLabel>
          <Input placeholder="build.example.org" />
        </Field>
        <Field invalid>
          <FieldLabel>Port</FieldLabel>
          <Input defaultValue="70000" />
          <FieldError errors={[{ message: 'Port must be at most 65535' }]} />
        </Field>
        <Field>
          <FieldLabel>Prompt</FieldLabel>
          <Textarea placeholder="Start with a prompt… (optional)" />
          <FieldDescription>The agent reads it as soon as it is ready.</FieldDescription>
        </Field>
        <Field orientation="horizontal">
          <Switch />
          <FieldLabel className="font-normal">Push the branch as well</FieldLabel>
        </Field>
        <FieldSet>
          <FieldLegend variant="label">Sign in with</FieldLegend>
          <RadioGroup defaultValue="agent" aria-label="Sign in with">
            <Label className="font-normal">
              <RadioGroupItem value="agent" /> SSH agent
            </Label>
            <Label className="font-normal">
              <RadioGroupItem value="key" /> Private key
            </Label>
          </RadioGroup>
        </FieldSet>
      </FieldGroup>
      <InputGroup className="mt-2">
        <InputGroupAddon>https://</InputGroupAddon>
        <InputGroupInput aria-label="Address" defaultValue="localhost:5173" />
        <InputGroupAddon align="inline-end">
          <InputGroupButton size="icon-xs" aria-label="Search">
            <Search />
          </InputGroupButton>
        </InputGroupAddon>
      </InputGroup>
    </Section>
  )
}

/**
 * Each string is item value, React key and visible text at once, so the names must be unique. The
 * defaults in Pickers, main and next, must stay in this list to match an item.
 */
const BRANCHES = ['main', 'release-2-4', 'tolvan/fix-session-refresh', 'tolvan/offline-drafts', 'gh-pages', 'next']
/**
 * The selects receive these pairs as items as well, which lets the closed trigger show a label for
 * a value: "default" appears as "Default (Menlo)". The generated entries run from mono-0, labelled
 * "Fixed width 1", to mono-23, labelled "Fixed width 24", which makes 27 fonts in all.
 */
const FONTS = [
  { value: 'default', label: 'Default (Menlo)' },
  { value: 'jetbrains', label: 'JetBrains Mono' },
  { value: 'cascadia', label: 'Cascadia Code' },
  // Enough to scroll in a small window.
  ...Array.from({ length: 24 }, (_, index) => ({ value: `mono-${index}`, label: `Fixed width ${index + 1}` })),
]
/**
 * A list of groups, each with its own items array, is the shape the combobox takes for grouped
 * options. The filter sees the agent names, not the group labels. A name is also the selected
 * value, so it may not occur in both groups.
 */
const AGENTS = [
  { label: 'Installed', items: ['Birch', 'Alder', 'Rowan'] },
  { label: 'Not installed', items: ['Willow', 'Juniper', 'Hazel', 'Aspen', 'Spruce', 'Linden'] },
]

/**
 * Matches a piece of the name anywhere, ignoring case and spaces around the query: " FIX " finds
 * "tolvan/fix-session-refresh". A query of spaces alone matches every item. The comboboxes here
 * all use it, so they search by the same rule.
 */
const contains = (item: string, query: string) => item.toLowerCase().includes(query.trim().toLowerCase())

/**
 * Given to ComboboxList as its child function, it turns one branch name into one row. Because the
 * function takes a plain string, it fits lists of strings but not the grouped agents, which need a
 * group around their rows.
 */
export const branchItem = (branch: string) => (
  <ComboboxItem key={branch} value={branch}>
    {branch}
  </ComboboxItem>
)

/**
 * Three combobox layouts stand side by side: the input itself as the control, a button with the
 * search input inside the popup, and chips for several values. In the agent list Hazel is disabled
 * by name, so it is listed and can be searched for but not chosen.
 */
export function Pickers() {
  // One ref ties two elements together: it is set on the chips box and passed to the popup as its
  // anchor. The popup is then placed against the whole box instead of the input inside it, which
  // moves as chips are added.
  const anchor = useComboboxAnchor()
  // The second select has no default value and therefore shows its placeholder until a font is
  // chosen. With alignItemWithTrigger off, its list opens next to the trigger instead of laying
  // the selected item over it.
  return (
    <Section title="Pickers">
      <Row>
        <Select items={FONTS} defaultValue="default">
          <SelectTrigger aria-label="Terminal font">
            <SelectValue />
          </SelectTrigger>
          <SelectContent>
            {FONTS.map(font => (
              <SelectItem key={font.value} value={font.value}>
                {font.label}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
        <Select items={FONTS}>
          <SelectTrigger size="sm" aria-label="Editor font">
            <SelectValue placeholder="Choose…" />
          </SelectTrigger>
          <SelectContent alignItemWithTrigger={false}>
            {FONTS.map(font => (
              <SelectItem key={font.value} value={font.value}>
                {font.label}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
      </Row>
      <Combobox items={BRANCHES} defaultValue="main" filter={contains} autoHighlight>
        <ComboboxInput aria-label="Branch" placeholder="Search branches..." leftAddon={<GitBranch />} showClear />
        <ComboboxContent>
          <ComboboxEmpty>No branch has this name</ComboboxEmpty>
          <ComboboxList>{branchItem}</ComboboxList>
        </ComboboxContent>
      </Combobox>
      <Combobox items={AGENTS} defaultValue="Birch" filter={contains} autoHighlight>
        <ComboboxTrigger aria-label="Agent" className="w-full">
          <BaseCombobox.Value />
        </ComboboxTrigger>
        <ComboboxContent aria-label="Agents">
          <ComboboxInput aria-label="Search agents" placeholder="Search agents..." showTrigger={false} />
          <ComboboxEmpty>No agent found</ComboboxEmpty>
          <ComboboxList>
            {(group: (typeof AGENTS)[number]) => (
              <ComboboxGroup key={group.label} items={group.items}>
                <ComboboxLabel>{group.label}</ComboboxLabel>
                <ComboboxCollection>
                  {(agent: string) => (
                    <ComboboxItem key={agent} value={agent} disabled={agent === 'Hazel'}>
                      {agent}
                    </ComboboxItem>
                  )}
                </ComboboxCollection>
              </ComboboxGroup>
            )}
          </ComboboxList>
        </ComboboxContent>
      </Combobox>
      <Combobox items={BRANCHES} multiple defaultValue={['main', 'next']} filter={contains}>
        <ComboboxChips ref={anchor}>
          <BaseCombobox.Value>
            {(values: string[]) => values.map(value => <ComboboxChip key={value}>{value}</ComboboxChip>)}
          </BaseCombobox.Value>
          <ComboboxChipsInput aria-label="Branches" placeholder="Add…" />
        </ComboboxChips>
        <ComboboxContent anchor={anchor}>
          <ComboboxEmpty>No branch has this name</ComboboxEmpty>
          <ComboboxList>{branchItem}</ComboboxList>
        </ComboboxContent>
      </Combobox>
    </Section>
  )
}

/**
 * Typing changes folder alone; submitting copies it to saved, and both the error and the status
 * text are derived from saved. The form therefore judges the last submitted value, not the one
 * being typed.
 */
export function Forms() {
  const [folder, setFolder] = useState('')
  // Three cases share this value: undefined before the first submit, an empty string after
  // submitting an empty field, and otherwise the saved folder. Testing for the empty string
  // exactly, not for a falsy value, keeps a fresh form free of the error.
  const [saved, setSaved] = useState<string>()
  // The status span stays mounted while it is empty, so that screen readers announce the text when
  // it changes. ConfirmButton has type submit, so a click on it goes through onSubmit like the
  // Enter key does.
  return (
    <Section title="A form">
      <form
        className="flex flex-col gap-3"
        onSubmit={event => {
          // Without this the browser would submit the form itself and load the page anew, which
          // loses all state.
          event.preventDefault()
          // Keeps the folder as it was at this moment. After saving "/srv/a" and typing on to
          // "/srv/b", the status still reads "Saved /srv/a" until the next submit.
          setSaved(folder)
        }}
      >
        <Field invalid={saved === ''}>
          <FieldLabel>Worktree folder</FieldLabel>
          <Input value={folder} onChange={event => setFolder(event.target.value)} />
          {saved === '' && <FieldError>A folder is needed</FieldError>}
        </Field>
        <Row className="justify-end">
          <span role="status" className="flex-1 truncate text-small text-foreground-muted">
            {saved && `Saved ${saved}`}
          </span>
          <ConfirmButton type="submit">Save</ConfirmButton>
        </Row>
      </form>
    </Section>
  )
}
