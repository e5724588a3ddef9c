/** How the whole window looks: its colour theme, the warmth of the Focused view, and the end of the intro. */
import { useEffect } from 'react'
import { themeCss } from '../../shared/app/themeCss'
import { findTheme } from '../../shared/app/themes'
import { useSettings } from '../settings/useSettings'
import { applyColorTheme, applyWarmth } from '../ui/colors'
import { themeInks } from './themeInks'
import { useView } from './view'

export const useAppearance = (): void => {
  const settings = useSettings()
  const view = useView()
  useEffect(() => {
    if (!settings) return
    const theme = findTheme(settings.view.colorTheme, settings.customThemes)
    applyColorTheme(`${themeCss(theme)}\n${themeInks(theme)}`)
  }, [settings])
  useEffect(() => {
    applyWarmth(view === 'simple')
  }, [view])
}

const INTRO_FADE_MS = 900

/** Fades the page's intro out, once there is something to see, and takes it away. */
export const useIntroEnd = (ready: boolean): void =>
  useEffect(() => {
    const intro = ready ? document.getElementById('intro') : null
    if (!intro) return
    intro.classList.add('out')
    const timer = setTimeout(() => intro.remove(), INTRO_FADE_MS)
    return () => clearTimeout(timer)
  }, [ready])
