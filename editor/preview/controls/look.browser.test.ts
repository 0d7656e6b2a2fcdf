/*
 * Takes a screenshot of the stage for each pair of two themes and four situations, eight pictures
 * in all. Every round opens a stage of its own and closes it afterwards, so that selection, size
 * and theme don't carry over, while the two pieces of footage are made once and shared.
 */
import { test } from 'vitest'
import { page } from 'vitest/browser'
import 'vuetify/styles'
import '@mdi/font/css/materialdesignicons.css'
import '../../../page/styles/tokens.css'
import '../../../page/styles/vuetify.css'
import { addVideo, makeFootage, openStage } from '../testing/stage'

test('look', async () => {
  const a = await makeFootage({ hue: [110, 150] })
  const b = await makeFootage({ hue: [180, 100] })
  for (const theme of ['dark', 'light']) {
    for (const which of ['main', 'overlay', 'text', 'empty']) {
      const s = await openStage(c => {
        if (which === 'empty') return
        const m = addVideo(c, a)
        const up = c.addTrack('video')
        const o = addVideo(c, b, {
          trackId: up?.id ?? '',
          startMs: 0,
          transform: { xPct: 30, yPct: 40, scale: 0.4, rotateDeg: 12 },
        })
        const t = c.addTextClip('title', 0)
        if (t) c.updateText(t.id, { content: 'Above the clouds', yPct: 70 })
        c.clearSelection()
        // In the text round, a title that couldn't be added leaves nothing selected.
        c.selectClip(which === 'main' ? m : which === 'overlay' ? o : (t?.id ?? null))
        c.setExtraAspects(which === 'main' ? ['9:16', '1:1'] : [])
      })
      s.root.style.height = '440px'
      s.root.className = `v-theme--${theme}`
      if (which !== 'empty') await s.show(1000)
      // Gives the new height and theme class time to take effect before the picture.
      await new Promise(r => setTimeout(r, 300))
      if (which === 'overlay') {
        s.root.querySelector<HTMLElement>('[data-testid=epv-aspect]')?.click()
        await new Promise(r => setTimeout(r, 200))
      }
      await page.screenshot({ path: `/work/main/dist/shots-controls/${theme}-${which}.png` })
      s.close()
    }
  }
}, 60000)
