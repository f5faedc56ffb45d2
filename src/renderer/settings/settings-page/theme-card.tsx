/*
 * Draws the color mode card from a fixed list of choices and marks the one that equals the current
 * theme. A press goes to setTheme, and the card keeps no state of its own, so the mark moves only
 * when useTheme returns another value.
 */
import { Monitor, Moon, Sun, type LucideIcon } from 'lucide-react'

import { PRODUCT_NAME } from '#shared/product.ts'
import { DARK_THEME, LIGHT_THEME, type ThemeId } from '#shared/theme.ts'

import { captureTelemetry } from '../../core/telemetry/index.ts'
import { useTheme } from '../../core/theme/index.ts'
import { Choice, ChoiceCard } from '../setting-cards/index.ts'

/**
 * A null value means following the system and is compared with the theme like the other two.
 * Labels serve as React keys, so they must differ.
 */
const THEMES: { value: ThemeId | null; icon: LucideIcon; label: string; name: string }[] = [
  { value: null, icon: Monitor, label: 'System', name: 'Set theme to system preference' },
  { value: LIGHT_THEME, icon: Sun, label: `${PRODUCT_NAME} Light`, name: `Set theme to ${PRODUCT_NAME} Light` },
  { value: DARK_THEME, icon: Moon, label: `${PRODUCT_NAME} Dark`, name: `Set theme to ${PRODUCT_NAME} Dark` },
]

export function ThemeCard() {
  const { theme, setTheme } = useTheme()
  return (
    <ChoiceCard
      title="Color mode"
      description={`Choose how ${PRODUCT_NAME} looks.`}
      className="grid-cols-[repeat(auto-fit,minmax(min(112px,100%),1fr))]"
    >
      {THEMES.map(({ value, icon: Icon, label, name }) => (
        <Choice
          key={label}
          aria-label={name}
          pressed={value === theme}
          className="flex-col px-2 py-3"
          onPressedChange={() => {
            // Pressing the choice that is already set sends no event. The event does not tell
            // which theme was chosen.
            if (value !== theme) captureTelemetry('setting_changed', { setting: 'theme' })
            setTheme(value)
          }}
        >
          <Icon className="size-4" />
          {label}
        </Choice>
      ))}
    </ChoiceCard>
  )
}
