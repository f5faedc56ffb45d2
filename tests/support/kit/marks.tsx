import { FileIcon, GitChangeStatusIcon } from '../../../src/renderer/changes/file-icons/index.ts'
import { PrMergeLine, StatusIcon } from '../../../src/renderer/changes/pull-request-marks/index.ts'
import { ConnectionStatusDot } from '../../../src/renderer/task-workspace/connection-dot/index.ts'
import { Row, Section } from './section.tsx'

const FILES = [
  [
    'Dockerfile',
    '.gitignore',
    'store.ts',
    'page.tsx',
    'build.mjs',
    'index.html',
    'page.css',
    'page.scss',
    'package.json',
  ],
  ['ci.yml', 'README.md', 'run.py', 'main.go', 'lib.rs', 'index.php', 'app.rb', 'App.java', 'io.c', 'io.cpp', 'App.cs'],
  ['run.sh', 'App.vue', 'App.svelte', 'a.png', 'a.jpg', 'a.gif', 'a.webp', 'a.svg', 'a.bmp', 'a.ico', 'data.bin'],
].flat()

const PULL_REQUEST = {
  author: null,
  status: 'open',
  repositoryUrl: 'https://github.com/lantern-team/lantern',
  baseRefName: 'main',
  headRepositoryUrl: 'https://github.com/mira/lantern',
  headRefName: 'offline-drafts',
} as const

export function Changes() {
  return (
    <Section title="Changes and pull requests">
      <Row className="gap-3">
        {['added', 'modified', 'deleted', 'renamed', 'conflicted'].map(status => (
          <GitChangeStatusIcon key={status} status={status} />
        ))}
        <StatusIcon status="open" />
        <StatusIcon status="merged" />
        <StatusIcon status="closed" />
        <ConnectionStatusDot state="connected" />
        <ConnectionStatusDot state="reconnecting" />
        <ConnectionStatusDot state="disconnected" />
      </Row>
      <Row>
        {FILES.map(name => (
          <FileIcon key={name} filename={name} />
        ))}
      </Row>
      <Row>
        {['a.png', 'a.webp', 'store.ts', 'data.bin'].map(name => (
          <FileIcon key={name} filename={name} size={20} />
        ))}
      </Row>
      <PrMergeLine pr={PULL_REQUEST} />
    </Section>
  )
}
