/*
 * Sets up Vuetify from two themes over one shared palette, and from defaults that several
 * components have in common. The page starts in the dark theme.
 */
import { createVuetify, type ThemeDefinition } from 'vuetify'

/**
 * Spread first in both themes, so a theme can override an entry by naming it again.
 */
const shared = {
  primary: '#0D44E1',
  secondary: '#14B8A9',
  accent: '#6C5CE7',
  error: '#D23346',
  success: '#1D8A57',
  warning: '#F2B544',
  'on-secondary': '#04211E',
  'on-warning': '#2A1C00',
}
/**
 * At 1, text of high emphasis shows its `on-` colour undiluted.
 */
const variables = { 'high-emphasis-opacity': 1, 'medium-emphasis-opacity': 0.8 }

const dark: ThemeDefinition = {
  dark: true,
  variables,
  colors: {
    ...shared,
    background: '#0F0F1A',
    surface: '#1A1A2E',
    'on-background': '#D2D3DE',
    'on-surface': '#D2D3DE',
    info: '#9DB4FF',
  },
}
const light: ThemeDefinition = {
  dark: false,
  variables,
  colors: {
    ...shared,
    background: '#F0F1F6',
    surface: '#FFFFFF',
    'on-background': '#313447',
    'on-surface': '#313447',
    info: '#0D44E1',
  },
}

/**
 * One object for three components, so a change reaches text fields, text areas and selects alike.
 * With `auto`, the line below a field takes up room only when it has something to show.
 */
const field = { variant: 'solo-filled', flat: true, density: 'compact', hideDetails: 'auto' }
const toggle = { density: 'compact', hideDetails: true, color: 'accent' }

/** The interface kit with the product's two themes and desktop density. */
export function createInterface() {
  // These are defaults: a prop set on a component itself wins.
  return createVuetify({
    theme: { defaultTheme: 'dark', themes: { dark, light } },
    defaults: {
      global: { ripple: false },
      VBtn: { variant: 'text', size: 'small' },
      VTextField: field,
      VTextarea: field,
      VSelect: field,
      VSlider: { color: 'on-surface', thumbSize: 12, trackSize: 3, hideDetails: true },
      VSwitch: { ...toggle, inset: true },
      VCheckbox: toggle,
      VChip: { size: 'small' },
      VList: { density: 'compact' },
      VMenu: { offset: 4, transition: 'fade-transition' },
      VTooltip: { openDelay: 500, location: 'bottom', transition: 'fade-transition' },
      VDialog: { maxWidth: 440 },
    },
  })
}
