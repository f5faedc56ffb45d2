/*
 * Shows the parts that present information: surfaces, badges, times, list states, settings rows,
 * notices and resizable panels. The content is fixed sample text, and the sections do not depend
 * on each other. State is held here in two places, the moment that the times count back from and
 * the number of retries in the lists.
 */
import { GitPullRequest, Info, RefreshCw, TriangleAlert } from 'lucide-react'
import { useState } from 'react'

import {
  Alert,
  AlertDescription,
  AlertTitle,
  Badge,
  Button,
  EmptyState,
  FailedState,
  HotkeyKeys,
  IconButton,
  Kbd,
  ListPopoverCard,
  ListSkeleton,
  MicroLabel,
  RelativeTime,
  ResizableHandle,
  ResizablePanel,
  ResizablePanelGroup,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
  Separator,
  SettingRow,
  Spinner,
  Switch,
  SyncStatusCard,
} from '../../../src/renderer/core/ui/index.ts'
import { Row, Section } from './section.tsx'

/**
 * One element reused at all three depths of Surfaces, so that both weaker text colours can be
 * judged on every background. Sharing it is fine because React elements are immutable.
 */
const READING = (
  <>
    <span className="text-foreground-muted">muted</span> <span className="text-foreground-passive">passive</span>
  </>
)

/**
 * Each surface is nested in the one before it, from background through background-1 to
 * background-2. Moving one out of its parent would lose the direct contrast between neighbours
 * that the section shows.
 */
export function Surfaces() {
  return (
    <Section title="Surfaces: nearer is lighter">
      <div className="rounded-panel border bg-background px-3 py-2.5">
        Frame {READING}
        <div className="mt-2 rounded-panel border bg-background-1 px-3 py-2.5">
          Work {READING}
          <div className="mt-2 rounded-panel bg-background-2 px-3 py-2.5 shadow-popup">Floating {READING}</div>
        </div>
      </div>
    </Section>
  )
}

export function Badges() {
  // The link badge is drawn as an anchor through its render prop. HotkeyKeys receives a key
  // combination to format, whereas Kbd prints exactly the characters it is given.
  return (
    <Section title="Badges and keys">
      <Row>
        <Badge>New</Badge>
        <Badge variant="secondary">9</Badge>
        <Badge variant="secondary">Draft</Badge>
        <Badge variant="destructive">Failed</Badge>
        <Badge variant="outline">SSH</Badge>
        <Badge variant="link" render={<a href="#docs">Docs</a>} />
      </Row>
      <Row>
        <HotkeyKeys hotkey="Mod+Shift+C" />
        <Kbd>⇧⌘C</Kbd>
        <Kbd>↑</Kbd>
        <Kbd>↓</Kbd>
      </Row>
    </Section>
  )
}

export function Times() {
  // Date.now is passed, not called, so React runs it as the initial state and keeps the result. A
  // rerender then leaves all ages as they were, since each is counted from the same moment.
  const [now] = useState(Date.now)
  // Takes minutes and returns a timestamp in milliseconds: ago(180) is now minus 10,800,000, three
  // hours back, and ago(60 * 24 * 40) lies 40 days back.
  const ago = (minutes: number) => now - minutes * 60_000
  return (
    <Section title="Times">
      <Row className="text-small text-foreground-muted">
        <RelativeTime value={now} compact />
        <RelativeTime value={ago(5)} compact />
        <RelativeTime value={ago(180)} compact ago />
        <RelativeTime value={ago(60 * 24 * 40)} compact />
        <RelativeTime value="" compact />
        <Separator orientation="vertical" />
        <RelativeTime value={ago(12)} />
      </Row>
    </Section>
  )
}

/**
 * The fixed height together with overflow-hidden gives a small window of a list, and relative
 * makes the box the reference for absolutely positioned children, so a card laid over the list
 * stays within it.
 */
const PANEL = 'relative h-32 overflow-hidden rounded-panel border'

export function Lists() {
  // Zero counts as not tried yet: it is falsy, so the first description is shown. After two clicks
  // on retry the text reads "Tried again, 2 times in all." The panel stays in its failed state, as
  // a retry does nothing but count.
  const [tries, setTries] = useState(0)
  return (
    <Section title="Lists: loading, empty, failed">
      <div className="rounded-panel border">
        <ListSkeleton />
      </div>
      <div className="rounded-panel border">
        <EmptyState label="Nothing staged" description="Stage files above to include them in a commit." />
      </div>
      <div className="rounded-panel border">
        <FailedState
          label="Pull requests did not load"
          description={tries ? `Tried again, ${tries} times in all.` : 'The server took too long to answer.'}
          onRetry={() => setTries(tries + 1)}
        />
      </div>
      <div className="flex flex-col items-center gap-2 rounded-panel border py-5 text-foreground-passive">
        <Spinner />
        <span className="text-caption">Running setup script…</span>
      </div>
      <div className={PANEL}>
        <ul className="px-3 py-2 text-foreground-muted">
          <li>fix-session-refresh</li>
          <li>offline-drafts</li>
        </ul>
        <SyncStatusCard
          icon={<Spinner size="sm" />}
          label="Syncing"
          content="238 of 1,204 pull requests of lantern"
          actions={
            <IconButton label="Sync again" size="icon-xs">
              <RefreshCw />
            </IconButton>
          }
        />
      </div>
      <div className={PANEL}>
        <ul className="px-3 py-2 text-foreground-muted">
          <li>upgrade-bundler</li>
        </ul>
        <ListPopoverCard className="justify-between">
          3 selected
          <Button variant="outline" size="xs">
            Archive
          </Button>
        </ListPopoverCard>
      </div>
    </Section>
  )
}

/**
 * Each string is value, key and label in one. The select in Settings gets no items list, so its
 * trigger shows the raw value, which is readable here because it equals the label.
 */
const EDITORS = ['System editor', 'Terminal']

export function Settings() {
  // The dividing lines and the vertical padding come from the parent and reach direct children
  // alone. A SettingRow wrapped in another element would leave the spacing to that wrapper.
  return (
    <Section title="Settings">
      <div className="divide-y rounded-panel border px-4 *:py-3">
        <SettingRow
          title="Auto-copy selected text"
          description="Automatically copy text to clipboard when you select it in the terminal."
          control={<Switch defaultChecked />}
        />
        <SettingRow
          title="Open in"
          description="Where Open in Editor leads."
          control={
            <Select defaultValue={EDITORS[0]}>
              <SelectTrigger size="sm">
                <SelectValue />
              </SelectTrigger>
              <SelectContent>
                {EDITORS.map(editor => (
                  <SelectItem key={editor} value={editor}>
                    {editor}
                  </SelectItem>
                ))}
              </SelectContent>
            </Select>
          }
        />
      </div>
    </Section>
  )
}

export function Notices() {
  // In each alert the icon, title and description are direct children in that order; the variant
  // sets the tone of the whole alert.
  return (
    <Section title="Notices">
      <Alert>
        <Info />
        <AlertTitle>Nothing pushed yet</AlertTitle>
        <AlertDescription>The branch is pushed before the pull request is created.</AlertDescription>
      </Alert>
      <Alert variant="destructive">
        <TriangleAlert />
        <AlertTitle>The host does not answer</AlertTitle>
        <AlertDescription>Check that build.example.org is reachable, then connect again.</AlertDescription>
      </Alert>
    </Section>
  )
}

/**
 * The limits mix units: the left panel starts at 30% and may shrink to 60px, while the right one
 * keeps at least 30%, so the left can grow to about 70%. The outer div supplies the height that
 * the panels fill.
 */
export function Panels() {
  return (
    <Section title="Panels">
      <div className="h-24 overflow-hidden rounded-panel border">
        <ResizablePanelGroup id="kit-panels">
          <ResizablePanel id="kit-left" defaultSize="30%" minSize="60px" className="p-2">
            <MicroLabel>Terminals</MicroLabel>
          </ResizablePanel>
          <ResizableHandle aria-label="Resize the list" />
          <ResizablePanel id="kit-right" minSize="30%" className="flex items-center gap-2 p-2">
            <GitPullRequest className="size-4 text-pr-open" /> Drag the line
          </ResizablePanel>
        </ResizablePanelGroup>
      </div>
    </Section>
  )
}
