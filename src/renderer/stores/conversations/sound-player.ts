import { readAppSetting } from '../../core/settings/index.ts'

type Cue = 'needs_attention' | 'task_complete'

interface Tone {
  frequency: number
  /** In seconds. */
  start: number
  duration: number
}

const CUES: Record<Cue, { level: number; tones: Tone[] }> = {
  needs_attention: {
    level: 0.15,
    tones: [
      { frequency: 880, start: 0, duration: 0.12 },
      { frequency: 1100, start: 0.15, duration: 0.12 },
    ],
  },
  task_complete: {
    level: 0.12,
    tones: [
      { frequency: 523.25, start: 0, duration: 0.15 },
      { frequency: 659.25, start: 0.18, duration: 0.15 },
      { frequency: 783.99, start: 0.36, duration: 0.2 },
    ],
  },
}

let context: AudioContext | undefined

function playTone({ frequency, start, duration }: Tone, level: number, now: number, audio: AudioContext): void {
  const oscillator = new OscillatorNode(audio, { type: 'triangle', frequency })
  const gain = new GainNode(audio)
  gain.gain.setValueAtTime(level, now + start)
  gain.gain.exponentialRampToValueAtTime(0.001, now + start + duration)
  oscillator.connect(gain).connect(audio.destination)
  oscillator.start(now + start)
  oscillator.stop(now + start + duration)
}

/** Plays a sound when an agent is waiting or has finished, if the notification settings allow it. */
export const soundPlayer = {
  async play(cue: Cue, appFocused: boolean): Promise<void> {
    try {
      const { enabled, sound, soundFocusMode } = await readAppSetting('notifications')
      if (!enabled || !sound || (soundFocusMode === 'unfocused' && appFocused)) return
      context ??= new AudioContext()
      const asked = Date.now()
      // Browsers allow sound only after the person has clicked in the page. If that takes longer than a second, the
      // sound is skipped.
      await context.resume()
      if (Date.now() - asked > 1000) return
      const { level, tones } = CUES[cue]
      for (const tone of tones) playTone(tone, level, context.currentTime, context)
    } catch {
      // Sound may not be available.
    }
  },
}

/** Loads the setting in advance, so that the first sound is not delayed. */
export function initSoundPlayer(): void {
  readAppSetting('notifications').catch(() => {})
}
