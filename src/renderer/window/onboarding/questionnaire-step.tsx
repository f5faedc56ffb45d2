import { useState } from 'react'

import type { Qualification } from '#shared/account.ts'

import { rpc } from '../../core/rpc/index.ts'
import {
  Field,
  FieldLabel,
  Input,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from '../../core/ui/index.ts'
import { account } from '../../settings/account/index.ts'
import { StepButton, StepPage, type StepProps } from './step-page.tsx'

type Question = Exclude<keyof Qualification, 'contactEmail'>

const QUESTIONS: { id: Question; label: string; options: { value: string; label: string }[] }[] = [
  {
    id: 'whatBuilding',
    label: 'O que você está construindo?',
    options: [
      { value: 'automation', label: 'Automações para o meu negócio' },
      { value: 'saas', label: 'Um produto ou SaaS' },
      { value: 'client_system', label: 'Um sistema para um cliente ou empresa' },
      { value: 'exploring', label: 'Ainda estou explorando' },
      { value: 'other', label: 'Outra coisa' },
    ],
  },
  {
    id: 'workContext',
    label: 'Como você trabalha com IA hoje?',
    options: [
      { value: 'power_user', label: 'Uso Claude Code, Cursor ou similar ativamente' },
      { value: 'automation', label: 'Uso IA para automações (n8n, Make, scripts)' },
      { value: 'chat', label: 'Uso ChatGPT/Claude para tarefas pontuais' },
      { value: 'beginner', label: 'Ainda estou começando com IA' },
    ],
  },
  {
    id: 'firstGoal',
    label: 'O que você quer fazer primeiro aqui?',
    options: [
      { value: 'parallel_agents', label: 'Rodar múltiplos agentes em paralelo' },
      { value: 'automate', label: 'Automatizar tarefas repetitivas com agentes' },
      { value: 'organize', label: 'Organizar e acompanhar o trabalho dos meus agentes' },
      { value: 'explore', label: 'Explorar o que é possível' },
    ],
  },
]

const LANGUAGE = 'pt-BR'
const PATIENCE_MS = 3000

export function QuestionnaireStep({ onComplete }: StepProps) {
  const [email, setEmail] = useState(() => account.signIn.session.data?.user?.email ?? '')
  const [answers, setAnswers] = useState<Partial<Record<Question, string>>>({})
  const [isSaving, setSaving] = useState(false)
  const { whatBuilding, workContext, firstGoal } = answers
  const contactEmail = email.trim()
  const isComplete = contactEmail && whatBuilding && workContext && firstGoal

  async function save(): Promise<void> {
    if (!isComplete) return
    setSaving(true)
    // The answers are no reason to keep anybody from working: a failure is only logged by the main process, and a service
    // that does not answer is not waited for.
    const saving = rpc.account.saveQualification({ contactEmail, whatBuilding, workContext, firstGoal }).catch(() => {})
    let timer: ReturnType<typeof setTimeout> | undefined
    const patience = new Promise<void>(resolve => {
      timer = setTimeout(resolve, PATIENCE_MS)
    })
    await Promise.race([saving, patience])
    clearTimeout(timer)
    onComplete()
  }

  return (
    <StepPage
      lang={LANGUAGE}
      title="Antes de iniciarmos"
      text="Preciso saber algumas coisas sobre você."
      footer={
        <StepButton disabled={!isComplete || isSaving} onClick={() => void save()}>
          {isSaving ? 'Salvando...' : 'Continuar'}
        </StepButton>
      }
    >
      <div className="mx-auto flex w-full max-w-90 flex-col gap-5 [@media(height<640px)]:gap-3">
        <Field className="[@media(height<640px)]:gap-1">
          <FieldLabel>E-mail de contato</FieldLabel>
          <Input type="email" placeholder="voce@example.com" value={email} onValueChange={setEmail} />
        </Field>
        {QUESTIONS.map(({ id, label, options }) => (
          <Field key={id} className="[@media(height<640px)]:gap-1">
            <FieldLabel>{label}</FieldLabel>
            <Select
              items={options}
              value={answers[id] ?? null}
              onValueChange={value => value && setAnswers(before => ({ ...before, [id]: value }))}
            >
              <SelectTrigger className="w-full">
                <SelectValue placeholder="Selecione..." />
              </SelectTrigger>
              <SelectContent lang={LANGUAGE} align="start" alignItemWithTrigger={false}>
                {options.map(option => (
                  <SelectItem key={option.value} value={option.value}>
                    {option.label}
                  </SelectItem>
                ))}
              </SelectContent>
            </Select>
          </Field>
        ))}
      </div>
    </StepPage>
  )
}
