import banner from './banner.svg?raw'
import amp from './logos/amp.svg?raw'
import androidstudio from './logos/androidstudio.svg?raw'
import atlassian from './logos/atlassian.svg?raw'
import claude from './logos/claude.svg?raw'
import cline from './logos/cline.svg?raw'
import cursor from './logos/cursor.svg?raw'
import firefoxbrowser from './logos/firefoxbrowser.svg?raw'
import forgejo from './logos/forgejo.svg?raw'
import ghostty from './logos/ghostty.svg?raw'
import github from './logos/github.svg?raw'
import githubcopilot from './logos/githubcopilot.svg?raw'
import gitlab from './logos/gitlab.svg?raw'
import googlechrome from './logos/googlechrome.svg?raw'
import googlegemini from './logos/googlegemini.svg?raw'
import googlejules from './logos/googlejules.svg?raw'
import intellijidea from './logos/intellijidea.svg?raw'
import iterm2 from './logos/iterm2.svg?raw'
import jira from './logos/jira.svg?raw'
import kimi from './logos/kimi.svg?raw'
import kitty from './logos/kitty.svg?raw'
import linear from './logos/linear.svg?raw'
import mistralai from './logos/mistralai.svg?raw'
import opencode from './logos/opencode.svg?raw'
import perplexity from './logos/perplexity.svg?raw'
import pycharm from './logos/pycharm.svg?raw'
import qwen from './logos/qwen.svg?raw'
import safari from './logos/safari.svg?raw'
import trae from './logos/trae.svg?raw'
import vscodium from './logos/vscodium.svg?raw'
import warp from './logos/warp.svg?raw'
import webstorm from './logos/webstorm.svg?raw'
import windsurf from './logos/windsurf.svg?raw'
import xcode from './logos/xcode.svg?raw'
import youtube from './logos/youtube.svg?raw'
import zedindustries from './logos/zedindustries.svg?raw'
import { drawing, letter, logo } from './marks.ts'

/** For logos that are black: this grey is visible on white and on black. */
const NEUTRAL = '#7d828a'
/** For pictures that the caller inverts in the dark theme. */
const BLACK = '#1c1f24'

const FOLDER =
  'M20 20a2 2 0 0 0 2-2V8a2 2 0 0 0-2-2h-7.9a2 2 0 0 1-1.7-.9L9.6 3.9A2 2 0 0 0 7.9 3H4a2 2 0 0 0-2 2v13a2 2 0 0 0 2 2z'
const TERMINAL = 'm7 11 2-2-2-2m4 6h4M5 3h14a2 2 0 0 1 2 2v14a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2z'

/** Every picture as SVG, by the file name that the tables of agents and programs use. */
export const PICTURES: Record<string, string> = {
  // Agent programs
  'Auggie.svg': letter('#158158', 'A'),
  'ampcode.png': logo('#3576f5', amp),
  'atlassian.png': logo('#1868db', atlassian),
  'autohand.svg': letter('#d9553a', 'H'),
  'charm.png': letter(BLACK, 'C'),
  'claude.png': logo('#d97757', claude),
  'cline.png': logo(NEUTRAL, cline),
  'codebuff.png': letter('#5c9e31', 'C'),
  'continue.png': letter('#be6a3c', 'C'),
  'devin.png': letter('#2f86d1', 'D'),
  'droid.svg': letter('#d9642b', 'F'),
  'gemini.png': logo('#8e75b2', googlegemini),
  'gh-copilot.svg': logo(BLACK, githubcopilot),
  'goose.png': letter(NEUTRAL, 'G'),
  'hermesagent.jpg': letter('#b8860b', 'H'),
  'jules.svg': logo('#715cd7', googlejules),
  'junie-color.png': letter('#3f9e4d', 'J'),
  'kilocode.png': letter('#a88a1d', 'K'),
  'kimi.png': logo(NEUTRAL, kimi),
  'kiro.png': letter('#8a5cf6', 'K'),
  'letta.svg': letter(BLACK, 'L'),
  'mistral.png': logo('#fa520f', mistralai),
  'openai.svg': letter(BLACK, 'O'),
  'opencode.png': logo(BLACK, opencode),
  'pi.png': letter(NEUTRAL, 'π'),
  'qwen.png': logo('#6950ef', qwen),
  // Code hosts, trackers and servers
  'Context7.svg': letter('#0f9b74', 7),
  'context7.png': letter('#0f9b74', 7),
  'Featurebase.svg': letter('#5a63e0', 'F'),
  'Forgejo.svg': logo('#e8692c', forgejo),
  'GitLab.svg': logo('#fc6d26', gitlab),
  'Github.svg': logo(BLACK, github),
  'github.png': logo(NEUTRAL, github),
  'Jira.svg': logo('#1868db', jira),
  'jira.png': logo('#1868db', jira),
  'Linear.svg': logo('#5e6ad2', linear),
  'linear.png': logo('#5e6ad2', linear),
  'linear-icon.png': logo('#5e6ad2', linear),
  'Plain.svg': letter('#3f8f5c', 'P'),
  // Programs that a project opens in
  'finder.png': drawing('#2f86d1', FOLDER),
  'explorer.svg': drawing('#b98a12', FOLDER),
  'files.svg': drawing('#2f86d1', FOLDER),
  'cursor.svg': logo(BLACK, cursor),
  'vscode.png': letter('#2383d1', 'V'),
  'vscodium.png': logo('#2f80ed', vscodium),
  'windsurf.png': logo('#0e9f8a', windsurf),
  'xcode.png': logo('#147efb', xcode),
  'terminal.png': drawing(NEUTRAL, TERMINAL),
  'warp.svg': logo('#0a93e8', warp),
  'iterm2.png': logo('#2f9e57', iterm2),
  'ghostty.png': logo('#4a63f2', ghostty),
  'kitty.png': logo('#a3713f', kitty),
  'zed.png': logo('#3b74e0', zedindustries),
  'trae.png': logo('#17a35a', trae),
  'intellij-idea.svg': logo('#e6336a', intellijidea),
  'android-studio.svg': logo('#2fa866', androidstudio),
  'webstorm.svg': logo('#0d93b8', webstorm),
  'pycharm.svg': logo('#1c9e63', pycharm),
  'rustrover.svg': letter('#dd5f2c', 'R'),
  'antigravity.png': letter('#4285f4', 'A'),
  // Web browsers
  'atlas.png': letter(NEUTRAL, 'A'),
  'chrome.png': logo('#4285f4', googlechrome),
  'chromium.png': logo('#5d8fd6', googlechrome),
  'comet.png': logo('#1a98aa', perplexity),
  'dia.png': letter('#c2569b', 'D'),
  'firefox.png': logo('#f2622c', firefoxbrowser),
  'safari.png': logo('#1a7cf0', safari),
  // Others
  'ytbanner.png': banner,
  'youtube.svg': logo('#f03a3a', youtube),
}
