/*
 * Shows the integrations card and an issue selector whose chosen issue lives in local state. The
 * two register modules are imported just for their side effects, which are done before the section
 * can render.
 */
import { useState } from 'react'

import type { Issue } from '#shared/issues.ts'

import '../../../src/renderer/settings/github-connection/register.ts'
import '../../../src/renderer/settings/integrations/register.ts'
import { IntegrationsCard } from '../../../src/renderer/settings/integrations/index.ts'
import { IssueSelector } from '../../../src/renderer/settings/issue-picker/index.ts'
import { Section } from './section.tsx'

export function Connections() {
  const [issue, setIssue] = useState<Issue>()
  return (
    <Section title="Connections and issues">
      <IntegrationsCard />
      <IssueSelector projectId="lantern" repositoryUrl="" value={issue} onValueChange={setIssue} />
    </Section>
  )
}
