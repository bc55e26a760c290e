/*
 * Holds the colours of the app as one table and registers each row in a shared ColorRegistry. A
 * row gives an id, the value for the light theme, the value for the dark theme and a description.
 * The loop at the end runs while the module loads, so code that imports appColors afterwards finds
 * the registry filled. To add a colour, add a row; nothing else here has to change.
 */
import { ColorRegistry } from './colorRegistry'

/**
 * Only the position tells the four strings apart: the compiler accepts a row whose light and dark
 * values are swapped. A value is a CSS colour; those written with a slash carry an alpha, such as
 * 0.05 for surface-hover in the light theme, and let the ground beneath show through.
 */
type Row = readonly [id: string, light: string, dark: string, description: string]

// Text colours reach 4.5:1 on every surface they stand on; a test holds them to it.
const colors: readonly Row[] = [
  ['surface-app', '#ffffff', '#1c1c1f', 'the workspace'],
  ['surface-sidebar', '#f6f6f7', '#161618', 'the sidebars'],
  ['surface-translucent-sidebar', '#f6f6f7', '#161618', 'the left sidebar over a translucent window'],
  ['surface-on-card', '#ffffff', '#232327', 'cards and what lies on them'],
  ['surface-raised', '#ffffff', '#27272b', 'menus, dialogs and notices'],
  ['surface-sunken', '#f3f3f5', '#151517', 'wells, keys and code'],
  ['surface-input', '#ffffff', '#19191c', 'fields to type in'],
  ['surface-hover', 'rgb(24 24 32 / 0.05)', 'rgb(255 255 255 / 0.06)', 'a row or button under the pointer'],
  ['surface-selected', 'rgb(24 24 32 / 0.08)', 'rgb(255 255 255 / 0.1)', 'the chosen row'],
  ['surface-control-hover', '#f5f5f7', '#2d2d32', 'a button with an outline under the pointer'],
  ['surface-segments', '#ececef', '#151517', 'the ground of a row of choices'],
  ['surface-segment-chosen', '#ffffff', '#36363d', 'the chosen one of them'],
  ['surface-tooltip', '#2a2a30', '#3b3b42', 'tooltips'],
  ['text-on-tooltip', '#f7f7f8', '#f4f4f6', 'text of tooltips'],
  ['border-subtle', '#eaeaed', '#2b2b30', 'lines between regions'],
  ['border-default', '#dedee3', '#38383f', 'outlines of cards and menus'],
  ['border-control', '#c6c6ce', '#4d4d57', 'outlines of fields and buttons'],
  ['text-primary', '#1c1c21', '#ececef', 'text'],
  ['text-secondary', '#5b5b66', '#adadb7', 'text beside the main text'],
  ['text-tertiary', '#6a6a75', '#9696a1', 'hints, counts and times'],
  ['text-placeholder', '#6f6f7a', '#92929d', 'what an empty field says'],
  ['text-accent', '#2559b5', '#92b6fb', 'links and the chosen thing'],
  ['text-on-accent', '#ffffff', '#ffffff', 'text on the accent'],
  ['accent', '#2d64c8', '#3b6fd2', 'the main action'],
  ['accent-hover', '#2556b0', '#4679dc', 'the main action under the pointer'],
  ['accent-surface', 'rgb(45 100 200 / 0.1)', 'rgb(122 165 247 / 0.16)', 'a quiet ground in the accent'],
  ['focus-ring', '#2d64c8', '#82abf8', 'the ring around what has the focus'],
  ['danger', '#c03630', '#c5413b', 'an action that destroys'],
  ['danger-hover', '#a92d28', '#d04c46', 'the same under the pointer'],
  ['text-danger', '#b42f29', '#f39a94', 'errors'],
  ['text-warning', '#855400', '#e6b566', 'warnings'],
  ['text-success', '#1c6f41', '#7fcf9f', 'successes'],
  ['card-status-done', '#1f7a48', '#5dbb85', 'the mark of finished work'],
  ['switch-track-off', '#5b5b66', '#adadb7', 'the track of a switch that is off'],
  ['switch-thumb-off', '#ffffff', '#232327', 'the thumb of a switch that is off'],
  ['overlay', 'rgb(20 20 26 / 0.32)', 'rgb(0 0 0 / 0.55)', 'what lies behind a dialog'],
  ['shadow-near', 'rgb(20 20 30 / 0.08)', 'rgb(0 0 0 / 0.4)', 'the near half of a shadow'],
  ['shadow-far', 'rgb(20 20 30 / 0.12)', 'rgb(0 0 0 / 0.45)', 'the far half of a shadow'],
]

export const appColors = new ColorRegistry()
// Goes through the rows in table order. The first one becomes registerColor('surface-app', {
// light: '#ffffff', dark: '#1c1c1f' }, 'the workspace').
for (const [id, light, dark, description] of colors) appColors.registerColor(id, { light, dark }, description)
