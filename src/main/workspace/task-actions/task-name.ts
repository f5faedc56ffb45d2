import { randomInt } from 'node:crypto'

/** Names of tasks are also used for branches and folders. */
const MAX_TASK_NAME_LENGTH = 64
/** More words are hard to take in at a glance. */
const MAX_WORDS = 6

/** Words that say little about a task. */
const FILLERS = new Set(
  (
    'a an and are as at be been by can could do does for from had has have how i if in into is it its me my ' +
    'of on or our please should so some that the their them then there these they this to us was we were when where ' +
    'which while will with would you your'
  ).split(' '),
)

const RANDOM_WORDS = [
  'amber brave brisk calm clever cosy eager early fair fancy fresh gentle glad golden happy kind light lively lucky ' +
    'mellow merry neat nimble proud quick quiet rapid shiny silver smart snug sunny swift tidy warm wise',
  'badgers beavers cranes crickets deer doves ducks falcons finches foxes geese hares hedgehogs herons kites ' +
    'larks lynxes magpies martens moles newts otters owls pandas ponies puffins rabbits ravens robins seals ' +
    'squirrels storks swans swifts turtles wrens',
  'bake build carry climb cook dance dig dive draw dream explore fly gather glide hop hum hunt jump knit laugh ' +
    'march paint play race read rest roam row run sail sing skate sketch swim travel wander write',
].map(words => words.split(' '))

/** A short name from the title or the description of a task, or random words if there is neither. */
export function generateTaskName({ title = '', description = '' }: { title?: string; description?: string }): string {
  const ofTitle = pickWords(title)
  // A single word is not specific enough.
  const words = title.trim() === '' || ofTitle.length > 1 ? ofTitle : [...ofTitle, ...pickWords(description)]
  if (words.length === 0) return RANDOM_WORDS.map(list => list[randomInt(list.length)]).join('-')
  return [...new Set(words)].slice(0, MAX_WORDS).join('-').slice(0, MAX_TASK_NAME_LENGTH).replace(/-$/, '')
}

function pickWords(text: string): string[] {
  const plain = text
    .toLowerCase()
    .replaceAll('ß', 'ss')
    .normalize('NFKD')
    .replaceAll(/[\p{M}'’]/gu, '')
  const words = plain.match(/[a-z0-9]+/g) ?? []
  const telling = words.filter(word => !FILLERS.has(word))
  return telling.length > 0 ? telling : words
}
