import type { Person, Word } from './person.ts'
import { findPlace, isInTask, type Place } from './places.ts'
import type { Workplace } from './workplace.ts'

/** What became of something that the person has typed. */
interface Finding {
  /** For example "right", "wrong agent" or "torn". */
  kind: string
  step: number
  /** Only set for faults. */
  fault?: string
}

/** The window drops a text that waits for its place if the person goes on elsewhere within this time. */
const WAITING_MS = 1500
/** The longest time between a key and the program that gets it. An early one waits until its place has loaded. */
const LATE_MS = 10_000

/** Finds out where everything went that the person has typed since the last time. */
export function judge(person: Person, { readHeard }: Workplace): Finding[] {
  const { words, presses, texts, notices, sights, shells, files, steps, since } = person
  const heard = readHeard(since).map(({ at, ...rest }) => ({ ...rest, at: shells[at] ? `shell ${shells[at]}` : at }))
  const typed = notices.filter(({ kind }) => kind === 'text')
  const keys = new Map(notices.flatMap(each => (each.kind === 'key' ? [[each.text, each]] : [])))
  /** All that each place has received. */
  const received = new Map(Object.entries(files))
  for (const { at, text } of [...typed, ...heard]) received.set(at, (received.get(at) ?? '') + text)

  const findMeant = ({ text, meant }: Word): (string | RegExp)[] => {
    // What the person saw when they typed the end of the word.
    const sight =
      text
        .split('')
        .map(letter => keys.get(letter)?.sight)
        .findLast(Boolean) ?? person.sight
    // A place that was still loading is known later.
    const next = sights.slice(sights.indexOf(sight))
    const find = (place: Place) => {
      if (!isInTask(place)) return findPlace(place, sight)!
      const { others, earlier } = place
      const created = others && next.flatMap(({ tasks }) => Object.keys(tasks)).find(id => !others.includes(id))
      // Whoever leaves the dialog before the task is created is where they were.
      const part = others && !created ? undefined : place.part
      const there = { task: place.task ?? created ?? sight.shown ?? '', part, earlier }
      return next.map(each => findPlace(there, each)).find(Boolean) ?? 'nowhere'
    }
    return meant.map(place => (place instanceof RegExp ? place : find(place)))
  }

  const judgeWord = (word: Word): Finding => {
    const { step, text, end } = word
    const meant = findMeant(word)
    const isMeant = (at: string) =>
      meant.some(place => {
        if (place instanceof RegExp) return at.startsWith('field') && place.test(at)
        // A shell may have gone before anybody saw its name.
        const isUnseen = place.startsWith('shell ') && !Object.values(shells).includes(place.slice('shell '.length))
        return place === at || (isUnseen && at.startsWith('shell-'))
      })
    const ways = text
      .replace(' ', '')
      .split('')
      .map(letter => {
        const places = [...received].flatMap(([at, all]) => (all.includes(letter) ? [at] : []))
        return { places, key: keys.get(letter) }
      })
    const places = [...new Set(ways.flatMap(way => way.places))]
    const lost = ways.filter(way => way.places.length === 0)
    const ends = ways.map(way => `${way.places.join(' and ') || 'lost'}, pressed in ${way.key?.at}`)
    const fault = `meant for ${meant.join(' or ')}, but went to: ${[...new Set(ends)].join('; ')}`

    const wrong = places.filter(at => !isMeant(at))
    if (wrong.length > 0) {
      const worst = wrong.find(at => /^(agent|shell|file)/.test(at)) ?? wrong[0]!
      return { kind: `wrong ${worst.split(/[ -]/)[0]}`, step, fault }
    }
    if (lost.length === 0) {
      // After "Create", the rest can go to the new agent.
      const isWhole = places.length > 1 || received.get(places[0]!)!.includes(text)
      return isWhole ? { kind: 'right', step } : { kind: 'mixed up', step, fault }
    }
    if (places.length === 0 && meant.includes('nowhere')) return { kind: 'right, as nowhere', step }
    // Nobody has read the question by then.
    const isQuestion = ways.some(({ key }) =>
      Object.values(key?.sight?.tasks ?? {}).some(({ main, isAsking }) => isAsking && main === meant[0]),
    )
    if (isQuestion) return { kind: 'kept from a question', step }
    const wasKept = lost.every(({ key }) => key?.isHandedOn !== true || key.at === 'terminal that loads')
    const next = steps[step + 1]
    const isLeft = next && (wasKept || next.action === 'reload') && next.time < end + WAITING_MS
    if (isLeft) return { kind: 'left too early', step }
    return { kind: places.length === 0 ? 'lost' : 'torn', step, fault }
  }

  const left = [...presses]
  /** Only an Enter after a word is meant for an agent, a shell or a file, and no Escape. */
  const judgeKey = (key: string, at: string, time: number): Finding[] => {
    const possible = left.filter(each => each.key === key && each.time <= time + 20 && each.time > time - LATE_MS)
    const isMeant = ({ word }: (typeof left)[number]) => word !== undefined && findMeant(word).includes(at)
    const press = possible.find(isMeant) ?? possible.at(-1)
    if (press) left.splice(left.indexOf(press), 1)
    if (press && isMeant(press)) return []
    return [{ kind: `stray ${key}`, step: press?.step ?? person.step, fault: `in ${at}` }]
  }
  const judgeTyped = ({ text, at, time }: (typeof heard)[number]): Finding[] => {
    if (at === 'page') return []
    const count = (sent: string) => Array.from({ length: text.split(sent).length - 1 })
    // In a shell, vi needs each Escape.
    const escapes = at.startsWith('agent') ? count('\u001B') : []
    return [
      ...count('\r').flatMap(() => judgeKey('Enter', at, time)),
      ...escapes.flatMap(() => judgeKey('Escape', at, time)),
    ]
  }
  const inFiles = notices.filter(({ text, at, isHandedOn }) => text === 'Enter' && at.startsWith('file') && isHandedOn)

  const judgeText = ({ step, text, time }: (typeof texts)[number]): Finding => {
    const later = typed.filter(each => each.time >= time && each.at.startsWith('field'))
    if (later.some(({ value }) => value?.endsWith(text))) return { kind: 'right', step }
    const soon = later.filter(each => each.time < time + WAITING_MS)
    // The dialog was left before it had loaded.
    if (soon.length === 0 && steps[step + 1]) return { kind: 'left too early', step }
    return { kind: 'torn', step, fault: `"${text}" became "${soon.at(-1)?.value}"` }
  }
  return [
    ...words.map(judgeWord),
    ...heard.flatMap(judgeTyped),
    ...inFiles.flatMap(({ at, time }) => judgeKey('Enter', at, time)),
    ...texts.map(judgeText),
  ]
}
