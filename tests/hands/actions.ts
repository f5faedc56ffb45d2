/*
 * Acts on the app's window as a person would, with keys, clicks and typing that go through a
 * `Person`. Each action first checks in what the person sees whether it makes sense, then carries
 * it out and returns the places where the next typed text may arrive. Several places are
 * alternatives, for moments when the outcome depends on timing. `goDown` is the counterpart for
 * things that lie on top: it takes the uppermost layer off the person's list and leaves it in one
 * of several ways.
 */
import type { Person } from './person.ts'
import { DRAWER, FILE, findPlace, MAIN, type Place } from './places.ts'
import { PROJECTS } from './workplace.ts'

/** Returns where the person then expects what they type, or something false if the action is not possible now. */
type Action = (person: Person) => Promise<Place[] | false | undefined>

const CHANGES = '[aria-label="Changed files"] li button'
export const PROMPT = /Prompt/
const MESSAGE = /Commit message/

/** For what a list opens: the keyboard stays in the list, or goes to the file. */
const LISTED: Place[] = [FILE, 'nowhere']

const isOnTask = ({ sight }: Person) => sight.shown !== undefined
/**
 * Judges by the first expected place only. If that place can't be found in the present sight, the
 * answer is false.
 */
const isInFile = ({ base, sight }: Person) => findPlace(base[0], sight)?.startsWith('file') === true

function findNewTerminal({ sights, sight }: Person): Place {
  // Gathers the drawer terminals of all tasks from every sight so far, so that a new terminal can
  // be told by not being among them. Drawers seen as a, a and b give [a, b], and tasks without one
  // add nothing. It has to be called before the key that makes the terminal.
  const earlier = [...sights, sight].flatMap(({ tasks }) => Object.values(tasks).flatMap(({ drawer }) => drawer ?? []))
  return { part: 'drawer', earlier: [...new Set(earlier)] }
}

function openNewTask(person: Person): boolean {
  const isPossible = /task|project/.test(person.sight.view)
  // In a terminal, Control+n belongs to the program that runs there, so another combination is
  // used.
  if (isPossible) person.press(person.isInTerminal ? 'Control+Shift+Enter' : 'Control+n')
  return isPossible
}

/** Opens a list in the sidebar, and chooses a row with Enter. */
async function chooseInList(person: Person, key: string, ...keys: string[]): Promise<boolean> {
  // Checked before the first key, so an action that is not possible leaves the window as it was.
  if (!isOnTask(person)) return false
  person.press(key)
  await person.pause(0, 400)
  for (const each of keys) {
    person.press(each)
    await person.pause(0, 60)
  }
  await person.pressTwice('Enter')
  return true
}

async function searchPalette(person: Person, text: string): Promise<void> {
  await person.command('k')
  await person.pause(0, 150)
  await person.type(text)
  await person.pause(0, 250)
  await person.pressTwice('Enter')
}

/** Chooses something in the menu of a task. Where the window is slow, people wait for the menu. */
async function chooseInMenu(person: Person, task: string, item: string): Promise<boolean> {
  if (!(await person.click('nav [title]', task, { isRight: true }))) return false
  for (let looks = 0; looks < 20; looks++) {
    await person.pause(80, 300)
    if (await person.click('[role=menuitem]', item)) return true
  }
  // After 20 looks without the item, the menu is closed again. Otherwise it would lie above the
  // window during the next action.
  person.press('Escape')
  return false
}

/** What people do. */
export const ACTIONS = {
  async clickTask(person) {
    const { task, name } = person.pickTask()
    return (await person.click('nav [title]', name)) && [{ task }]
  },
  /** This also closes the sidebar with the tasks. */
  async clickTaskTwice(person) {
    const { task, name } = person.pickTask()
    return (await person.click('nav [title]', name, { isDouble: true })) && [{ task }]
  },
  // Expanding the sidebar is not expected to move the keyboard, so the earlier places still hold.
  openSidebar: async person => (await person.click('button', 'Expand sidebar')) && person.base,
  async findTask(person) {
    const { task, name } = person.pickTask()
    // Only names of small letters, digits and hyphens are searched for: 'x12' passes, 'Fix it'
    // does not.
    if (!/^[a-z0-9-]+$/.test(name)) return undefined
    await searchPalette(person, name)
    return [{ task }]
  },
  async findCommand(person) {
    await person.look()
    // The commands of a task come with it.
    if (!person.task.main) return undefined
    const commands = {
      'new term': findNewTerminal(person),
      'view chan': 'nowhere',
      'view fil': 'nowhere',
      settings: 'nowhere',
    } as const
    const [text, meant] = person.pick(Object.entries(commands))
    await searchPalette(person, text)
    return [meant]
  },
  async closePalette(person) {
    await person.command('k')
    await person.pause(0, 200)
    person.press('Escape')
    return person.place
  },
  async openPalette(person) {
    await person.command('k')
    return person.goInto('palette', /Search/)
  },
  goBack: async person => (await person.click('button:enabled', 'Go Back')) && [{}, 'nowhere'],
  async clickTab(person) {
    const { tabs = 0 } = person.task
    // Each has a second button, which closes it.
    const nth = Math.floor(person.random() * tabs) * 2
    return (await person.click('[data-tabid] button', undefined, { nth })) && [MAIN]
  },
  async pressTab(person) {
    const { tabs = 0, drawer } = person.task
    if (tabs === 0) return undefined
    const isInDrawer = findPlace(person.base[0], person.sight) === drawer
    // Uses the first three tabs at most: with 5 tabs the keys are Control+1 to Control+3, with 2
    // tabs only the first two.
    person.press(`Control+${1 + Math.floor(person.random() * Math.min(3, tabs))}`)
    // Somebody whose keyboard is in the drawer is expected to stay there, anybody else to arrive
    // in the main part.
    return [isInDrawer ? DRAWER : MAIN]
  },
  async nextTab(person) {
    if (!isOnTask(person)) return undefined
    person.press('Control+Alt+ArrowRight')
    return [{}]
  },
  async closeTab(person) {
    // Limited to files, because in a terminal Control+w goes to the program there and commonly
    // erases a word.
    if (!isInFile(person)) return undefined
    person.press('Control+w')
    return person.isSure ? [MAIN] : [MAIN, 'nowhere']
  },
  async renameTab(person) {
    if (!(await person.click('[data-tabid] button', undefined, { isDouble: true }))) return undefined
    // Set before the name field is entered, so the main part is what remains once the field is
    // left. It is also returned as an alternative, for typing that doesn't reach the field.
    person.base = [MAIN]
    return [...person.goInto('name', /./), MAIN]
  },
  async showChanges(person) {
    if (!isOnTask(person)) return undefined
    person.press('Control+Shift+1')
    return ['nowhere']
  },
  chooseChange: async person => (await chooseInList(person, 'Control+Shift+1')) && LISTED,
  async clickChange(person) {
    const isDouble = person.chance(0.5)
    // Takes the first or the last entry. A double click is expected to put the keyboard into the
    // file, while after a single one it may also stay in the list.
    return (
      (await person.click(CHANGES, undefined, { nth: person.pick([0, -1]), isDouble })) && (isDouble ? [FILE] : LISTED)
    )
  },
  chooseTalk: async person => (await chooseInList(person, 'Control+Shift+2')) && [MAIN, 'nowhere'],
  async showFiles(person) {
    if (!isOnTask(person)) return undefined
    person.press('Control+Shift+3')
    return ['nowhere']
  },
  chooseFile: async person => (await chooseInList(person, 'Control+Shift+3', 'ArrowDown')) && LISTED,
  async clickFile(person) {
    const isDouble = person.chance(0.5)
    const name = person.pick(['one.txt', 'two.txt'])
    return (await person.click('[role=treeitem]', name, { isDouble })) && (isDouble ? [FILE] : LISTED)
  },
  async toggleDrawer(person) {
    await person.look()
    if (!isOnTask(person)) return undefined
    await person.command('j')
    // Somebody who has just asked for a terminal there may close the drawer before they have seen it.
    if (!person.task.hasDrawer) return person.steps.at(-2)?.action === 'newTerminal' ? [DRAWER, MAIN] : [DRAWER]
    // Beside the task, the person goes on where they were.
    return person.isSure ? [MAIN] : [MAIN, 'nowhere', ...person.base]
  },
  async newTerminal(person) {
    // Stops once a task has four terminals, so a long run does not pile them up.
    if (!isOnTask(person) || (person.task.terminals ?? 0) > 3) return undefined
    // Has to come before the key press, or the new terminal could already be among the earlier
    // ones.
    const meant = findNewTerminal(person)
    person.press('Control+Shift+t')
    return [meant]
  },
  clickTerminal: async person =>
    (await person.click('[aria-label=Terminals] li > button:first-child', undefined, {
      nth: person.pick([0, -1]),
    })) && [DRAWER],
  async closeTerminal(person) {
    await person.look()
    const { terminals = 0, drawer } = person.task
    const nth = person.pick([0, -1])
    // Requires two, so that closing one leaves another in the drawer.
    if (terminals < 2 || !(await person.click('[aria-label=Terminals] button', 'Close terminal', { nth })))
      return undefined
    await person.look()
    // If another one is closed, the person goes on where they were.
    return person.task.drawer === drawer ? person.base : [DRAWER]
  },
  clickMain: async person => (await person.click('#task-main-content :is(.xterm-screen, .view-lines)')) && [MAIN],
  clickDrawer: async person => (await person.click('[aria-label="Terminal drawer"] .xterm-screen')) && [DRAWER],
  async newTask(person) {
    if (!openNewTask(person)) return undefined
    return person.goInto('dialog', PROMPT)
  },
  async clickNewTask(person) {
    if (!(await person.click('nav button', 'New task', { nth: person.pick([0, 1, 2]) }))) return undefined
    return person.goInto('dialog', PROMPT)
  },
  async createTask(person) {
    const others = Object.keys(person.sight.tasks)
    // `openNewTask` comes last because it presses keys; the other two conditions must have held by
    // then. With 12 tasks no more are created.
    if (others.length > 11 || !person.isSure || !openNewTask(person)) return undefined
    await person.pause(0, 200)
    await person.typeWord([PROMPT])
    await person.pause(0, 150)
    await person.pressTwice('Control+Enter', 0.2)
    // The dialog may still be there, and what is typed in it reaches the same agent.
    return [{ others, part: 'main' }, PROMPT]
  },
  async newTalk(person) {
    if (!person.task.main) return undefined
    person.press('Control+Shift+c')
    return person.goInto('dialog')
  },
  async renameTask(person) {
    if (!(await chooseInMenu(person, person.pickTask().name, 'Rename'))) return undefined
    await person.pause(0, 200)
    // A name such as 'x12' fits the pattern in `findTask`, so a renamed task can still be searched
    // for.
    await person.type(`x${person.step}`)
    return person.goInto('name', /Task name/)
  },
  async closeMenu(person) {
    if (!(await person.click('nav [title]', person.pickTask().name, { isRight: true }))) return undefined
    await person.pause(100, 500)
    await person.pressTwice('Escape')
    return person.base
  },
  async archiveTask(person) {
    const { task, name } = person.pickTask()
    // Needs at least 9 tasks, so archiving leaves 8 or more, while `createTask` stops at 12.
    if (Object.keys(person.sight.tasks).length < 9) return undefined
    if (!(await chooseInMenu(person, name, 'Archive'))) return undefined
    // A question comes only if a program is at work there.
    for (let looks = 0; looks < 10; looks++) {
      await person.pause(100)
      if (await person.click('[role=dialog] [data-confirms]')) break
    }
    // Archiving the shown task takes away the place where the person was typing. With any other
    // task they go on as before.
    return task === person.sight.shown ? ['nowhere'] : person.base
  },
  clickMessage: async person => (await person.click('[placeholder="Commit message"]')) && [MESSAGE],
  async commit(person) {
    if (!(await person.click('[placeholder="Commit message"]'))) return undefined
    await person.typeWord([MESSAGE])
    await person.pressTwice('Control+Enter')
    return [MESSAGE, 'nowhere']
  },
  async clickChanges(person) {
    // The number of changes and the open sidebar decide what is expected, so both are read afresh
    // before the click.
    await person.look()
    const { changes = 0, sidebar } = person.task
    // Without changes there is no message, and if they are shown already, the button does nothing.
    const isForMessage = changes > 0 && sidebar !== 'changes'
    return (await person.click('aside button', 'Changes')) && (isForMessage ? [MESSAGE] : ['nowhere', MESSAGE])
  },
  showPage: async person => (await person.click('aside button', 'Browser')) && ['nowhere'],
  clickPage: async person => (await person.click('[data-slot=browser-page]')) && ['page'],
  async openSettings(person) {
    person.press('Control+,')
    return ['nowhere']
  },
  clickProject: async person => (await person.click('nav li button', person.pick(PROJECTS))) && ['nowhere'],
  async search(person) {
    await person.look()
    // The key is pressed only when the keyboard is surely in a terminal, as the search field is
    // expected only from there.
    if (!person.isSure || person.sight.focus !== 'terminal') return undefined
    person.press('Control+Shift+f')
    return person.goInto('search', /./)
  },
  async toggleSidebar(person) {
    if (!isOnTask(person)) return undefined
    person.press('Control+.')
    return person.isSure ? person.base : [{}, 'nowhere']
  },
  async toggleTasks(person) {
    await person.command('b')
    await person.pause(50, 300)
    // The second press undoes the first, so the person ends where they started.
    await person.command('b')
    return person.base
  },
  async save(person) {
    if (!isInFile(person)) return undefined
    person.press('Control+s')
    return person.base
  },
  async reload(person) {
    await person.reload()
    // After a reload the shown task is expected to have the keyboard again. If none is shown, or
    // the person was nowhere before, nowhere is accepted too.
    return person.sight.shown === undefined || person.base[0] === 'nowhere' ? [{}, 'nowhere'] : [{}]
  },
} satisfies Record<string, Action>

/** Leaves what lies above the rest. */
export async function goDown(person: Person): Promise<void> {
  // Taken off before the keys are pressed, so `person.layers.length` at the end counts only what
  // lies below.
  const kind = person.layers.pop()?.kind
  const way = person.pick(['Escape', 'Enter', 'cross', 'outside'])
  // Nobody clicks beside what they don't see.
  const isBeside = way === 'outside' && (kind === 'dialog' || kind === 'palette')
  // A click that finds nothing does not end the attempt: like a missing cross below, it falls
  // through to Escape. The same happens with 'outside' for a layer that is neither a dialog nor a
  // palette.
  if (isBeside && (await person.click('[data-slot=dialog-overlay]', undefined, { nth: -1 }))) return
  // Enter is used only for a name, where it finishes the input. In other layers it could choose or
  // confirm something, so they get Escape instead.
  if (way === 'Enter' && kind === 'name') await person.pressTwice('Enter')
  else if (way === 'cross' && (await person.click('[role=dialog] button', 'Close', { nth: -1 }))) return
  // A second press would close the next one.
  else await person.pressTwice('Escape', person.layers.length > 0 ? 0 : 0.3)
}
