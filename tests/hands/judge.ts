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
/** The longest time between a key and the program that gets it. */
const LATE_MS = 3000

/** Finds out where everything went that the person has typed since the last time. */
export function judge(person: Person, { readHeard }: Workplace): Finding[] {
  const { words, presses, texts, notices, shells, steps, since } = person
  const heard = readHeard(since).map(({ at, ...rest }) => ({ ...rest, at: shells[at] ? `shell ${shells[at]}` : at }))
  const typed = notices.filter(({ kind }) => kind === 'text')
  const keys = new Map(notices.flatMap(each => (each.kind === 'key' ? [[each.text, each]] : [])))

  const findMeant = ({ letters, meant }: Word): (string | RegExp)[] => {
    // What the person saw when they typed the end of the word. A place that was still loading is known later.
    const sight = letters.map(letter => keys.get(letter)?.sight).findLast(Boolean) ?? person.sight
    const find = (place: Place) => {
      const there = isInTask(place) ? { task: sight.shown ?? '', ...place } : place
      return findPlace(there, sight) ?? findPlace(there, person.sight) ?? 'nowhere'
    }
    return meant.map(place => (place instanceof RegExp ? place : find(place)))
  }

  const judgeWord = (word: Word): Finding => {
    const { step, letters, end } = word
    const meant = findMeant(word)
    const isMeant = (at: string) =>
      meant.some(place => (place instanceof RegExp ? at.startsWith('field') && place.test(at) : place === at))
    const ways = letters.map(letter => {
      const places = [...typed, ...heard].flatMap(({ text, at }) => (text.includes(letter) ? [at] : []))
      return { places, key: keys.get(letter) }
    })
    const wrong = ways.flatMap(({ places }) => places.filter(at => !isMeant(at)))
    const lost = ways.filter(({ places }) => places.length === 0)
    const ends = ways.map(({ places, key }) => `${places.join(' and ') || 'lost'}, pressed in ${key?.at}`)
    const fault = `meant for ${meant.join(' or ')}, but went to: ${[...new Set(ends)].join('; ')}`
    if (wrong.length > 0) {
      const worst = wrong.find(at => /^(agent|shell|file)/.test(at)) ?? wrong[0]!
      return { kind: `wrong ${worst.split(/[ -]/)[0]}`, step, fault }
    }
    if (lost.length === 0) return { kind: 'right', step }
    if (lost.length === letters.length && meant.includes('nowhere')) return { kind: 'right, as nowhere', step }
    // Nobody has read the question by then.
    const isQuestion = ways.some(({ key }) =>
      Object.values(key?.sight?.tasks ?? {}).some(({ main, isAsking }) => isAsking && main === meant[0]),
    )
    if (isQuestion) return { kind: 'kept from a question', step }
    const wasKept = lost.every(({ key }) => key?.isHandedOn !== true)
    if (wasKept && steps[step + 1] && steps[step + 1]!.time < end + WAITING_MS) return { kind: 'left too early', step }
    return { kind: lost.length === letters.length ? 'lost' : 'torn', step, fault }
  }

  const left = [...presses]
  /** Agents must only get an Enter that was pressed after a word for them, and no Escape. */
  const judgeKey = (key: string, at: string, time: number): Finding[] => {
    const possible = left.filter(each => each.key === key && each.time <= time + 20 && each.time > time - LATE_MS)
    const isMeant = ({ word }: (typeof left)[number]) => word !== undefined && findMeant(word).includes(at)
    const press = possible.find(isMeant) ?? possible.at(-1)
    if (press) left.splice(left.indexOf(press), 1)
    return press && isMeant(press)
      ? []
      : [{ kind: `stray ${key}`, step: press?.step ?? person.step, fault: `in ${at}` }]
  }
  const strays = heard.flatMap(({ text, at, time }) =>
    at.startsWith('agent')
      ? Object.entries({ Enter: '\r', Escape: '\u001B' }).flatMap(([key, sent]) =>
          text
            .split(sent)
            .slice(1)
            .flatMap(() => judgeKey(key, at, time)),
        )
      : [],
  )

  const judgeText = ({ step, text, time }: (typeof texts)[number]): Finding => {
    const later = typed.filter(each => each.time >= time && each.at.startsWith('field'))
    if (later.some(({ value }) => value?.endsWith(text))) return { kind: 'right', step }
    return { kind: 'torn', step, fault: `"${text}" became "${later.findLast(each => each.time < time + 1500)?.value}"` }
  }
  return [...words.map(judgeWord), ...strays, ...texts.map(judgeText)]
}
