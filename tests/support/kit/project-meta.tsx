import type { Project } from '#shared/projects.ts'

import { ProjectMetaCard } from '../../../src/renderer/projects/project-meta/index.ts'
import { appState } from '../../../src/renderer/stores/app-state/index.ts'
import { createUnmountedProject } from '../../../src/renderer/stores/projects/project-store.ts'
import { Section } from './section.tsx'

const PROJECT: Project = {
  type: 'local',
  id: 'lantern',
  name: 'lantern',
  path: '/srv/lantern',
  description: null,
  logo: null,
  baseRef: 'main',
  createdAt: '',
  updatedAt: '',
}
appState.projects.projects.set(PROJECT.id, createUnmountedProject(PROJECT, 'idle'))

export function ProjectMeta() {
  return (
    <Section title="A project">
      <ProjectMetaCard projectId={PROJECT.id} />
    </Section>
  )
}
