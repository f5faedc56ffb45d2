import { expect, test } from 'vitest'

import { createClassifier } from './classifiers.ts'
import { stripAnsi } from './strip-ansi.ts'

const filler = 'Reading the files.\n'.repeat(40)

/** A verdict in short: the kind of notification, "stop", "error" or nothing. */
function classify(agent: string, output: string, chunkLength = output.length): string | undefined {
  const classifier = createClassifier(agent)
  for (let at = 0; at < output.length; at += chunkLength) classifier.add(output.slice(at, at + chunkLength))
  const result = classifier.classify()
  return result?.type === 'notification' ? result.notificationType : result?.type
}

test.each([
  // Patterns for all agents, and which of them takes precedence.
  ['amp', 'Run this command? [Approve] [Reject]', 'permission_prompt'],
  ['amp', 'error: no network. Press Enter', 'idle_prompt'],
  ['amp', `Login successful\n${filler}`, 'auth_success'],
  ['amp', 'Which file do you mean?', 'elicitation_dialog'],
  ['amp', `Fatal: no network\n${filler}`, 'error'],
  ['amp', `Allow this?\n${filler}`, undefined],
  ['amp', filler, undefined],
  // Patterns for single agents.
  ['auggie', 'auggie >', 'idle_prompt'],
  ['charm', 'Select a model', 'elicitation_dialog'],
  ['cline', 'Done. What next?', 'stop'],
  // A long answer is all that it prints. Its first screen says nothing.
  ['cline', `❯ Ask anything...\n${filler}`, 'idle_prompt'],
  ['cline', 'What can I do for you?\nUse / for slash commands', undefined],
  ['codebuff', 'Enter a command', 'elicitation_dialog'],
  ['continue', 'cn>', 'idle_prompt'],
  ['copilot', 'Do you want to run it?', 'permission_prompt'],
  ['copilot', 'I would allow that.', undefined],
  ['cursor', 'Auto \n\n / commands', 'idle_prompt'],
  ['cursor', 'Ready', undefined],
  ['devin', 'bypass is on', 'permission_prompt'],
  ['devin', `Authenticated as me\n${filler}`, 'auth_success'],
  ['gemini', 'ACTION REQUIRED', 'permission_prompt'],
  ['gemini', '[INSERT] ~/project', 'idle_prompt'],
  ['gemini', '[insert] ~/project\nError: quota', undefined],
  ['goose', 'Session 5 resumed', 'idle_prompt'],
  ['kilocode', '✓ Task Completed', 'stop'],
  ['kimi', 'some text\nkimi >', 'idle_prompt'],
  ['letta', `${filler}\n  > \n`, 'idle_prompt'],
  ['letta', `a > b`, undefined],
  ['mistral', `${'x'.repeat(98)}>`, 'idle_prompt'],
  ['mistral', `${'x'.repeat(99)}>`, undefined],
  ['mistral', `${filler}vibe >`, 'idle_prompt'],
  ['pi', `{"type" : "agent_end"}\n${filler}`, 'stop'],
  ['pi', '{"type":"agent_end"} Ready', 'idle_prompt'],
  ['qwen', 'Finished. What next?', 'stop'],
  ['rovo', `Connected\n${filler}`, 'auth_success'],
  // Agents without classifiers of their own.
  ['hermes', 'Overwrite a.ts? [Y/n]', 'permission_prompt'],
  ['claude', '✔ Tests', 'stop'],
  ['claude', '? for shortcuts\n\nBash command\n  rm -rf build\nDo you want to proceed?\n❯ 1. Yes', 'permission_prompt'],
  ['claude', 'All good now.\n❯ \n  auto mode on (shift+tab to cycle)', 'idle_prompt'],
  ['codex', '› \n\n  ? for shortcuts', 'idle_prompt'],
  // Agents with hooks only fail when their screen ends with an error of the service and their prompt.
  ['claude', '● Reading\n  ⎿  API Error: 529 {"type":"error"}\n\n────\n❯ \n────\n  ? for shortcuts', 'error'],
  ['claude', ' ⎿ API Error: 401 Invalid token · Please run /login\n╭───╮\n│ > │\n╰───╯', 'error'],
  ['claude', ' ⎿ API Error (Connection error.) · Retrying in 5 seconds…\n❯ \n  ? for shortcuts', 'idle_prompt'],
  ['claude', 'API Error: 529\n● Tests: 2 failed, error: expected 1\n❯ \n  ? for shortcuts', 'idle_prompt'],
  ['codex', '■ stream disconnected before completion\n\n› Write tests\n\n  ? for shortcuts', 'error'],
  ['codex', 'FAILED a.test.ts\nfatal: exception', undefined],
  ['constructor', 'Add a follow-up', 'idle_prompt'],
])('%s: %j says %s', (agent, output, verdict) => {
  expect(classify(agent, output)).toBe(verdict)
})

test('full-screen output is recognised, however it is split into chunks', () => {
  const screen =
    '\x1b]0;⠋ working\x07\x1b[?25l\x1b[2J\x1b[1;1H\x1b[38;5;208m● Bash\x1b[0m(rm -rf build)\r\n' +
    '\x1b]8;;https://example.com\x1b\\help\x1b]8;;\x1b\\\r\n' +
    '\x1b[1mDo\x1b[1Cyou\x1b[8Gwant to \x1b[4mpro\x1b[24mceed?\x1b[0m\x1b[5;1H❯ 1. Yes  \x1b[2m2. No, and tell it what to do\x1b[22m\x07'
  expect(stripAnsi(screen)).toBe(
    '\n● Bash(rm -rf build)\nhelp\nDo you want to proceed?\n❯ 1. Yes  2. No, and tell it what to do\x07',
  )
  for (let length = 1; length < 40; length++) expect(classify('copilot', screen, length)).toBe('permission_prompt')
})
