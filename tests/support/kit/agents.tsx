/*
 * Shows a logo for each entry of agentConfig and two agent selectors that share one selected id,
 * so a choice in either shows in both.
 */
import { useState } from 'react'

import { dependencies } from '../../../src/renderer/core/dependencies/index.ts'
import { agentConfig, AgentLogo } from '../../../src/renderer/settings/agent-catalog/index.ts'
import { AgentSelector } from '../../../src/renderer/settings/agent-selector/index.ts'
import { Row, Section } from './section.tsx'

// Runs once, when the module is first imported, and so before the page renders a selector.
dependencies.start()

export function Agents() {
  const [agent, setAgent] = useState('claude')
  return (
    <Section title="Agents">
      <Row>
        {Object.entries(agentConfig).map(([id, config]) => (
          <AgentLogo key={id} {...config} />
        ))}
      </Row>
      <AgentSelector aria-label="Agent program" value={agent} onChange={setAgent} />
      <AgentSelector aria-label="Agent of an automation" value={agent} onChange={setAgent} installable={false} />
    </Section>
  )
}
