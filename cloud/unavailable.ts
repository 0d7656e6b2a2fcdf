/*
 * Answers for services that this server doesn't offer: actions are refused with status 501 and a
 * sentence for the user, while lists of renders and destinations come back empty. One table feeds
 * both the refusing routes and the answer of /missing-services, so a screen can show beforehand
 * the same sentence that a refused request would bring.
 */
import { Refusal } from './refusal'
import type { App } from './shapes'

/** What only the maker's cloud can do: each address and the sentence that says what is missing. */
const services: [what: string, addresses: string[]][] = [
  [
    'Cloud rendering needs Tovu Cloud. Export on this computer instead.',
    [
      'POST /video-editor/render-jobs',
      'POST /video-editor/render-jobs/overlay-slot',
      'POST /video-editor/render-jobs/:id/cancel',
      'POST /video-editor/render-jobs/:id/retry',
      'POST /video-editor/render-jobs/:id/acknowledge',
    ],
  ],
  [
    'Publishing to social accounts needs Tovu Cloud. Save the video to this computer and upload it there.',
    [
      'POST /video-editor/export/publish',
      'GET /content/destinations/:id/oauth/start',
      'DELETE /content/destinations/:id',
      'PUT /content/variants/:id/media/replace',
    ],
  ],
  ['Generating pictures and videos needs Tovu Cloud.', ['POST /video-editor/ai-generate']],
  [
    'Writing a script needs Tovu Cloud. You can write the lines yourself.',
    ['POST /video-editor/voiceover/script'],
  ],
  ['Speaking a recording in another voice needs Tovu Cloud.', ['POST /video-editor/voiceover/restyle']],
  ['Looks from a description need Tovu Cloud.', ['POST /video-editor/look-from-prompt']],
  ['Searching effects by meaning needs Tovu Cloud.', ['POST /video-editor/fx/embed']],
  ['AI Animate needs Tovu Cloud.', ['POST /ai/animate/turn']],
]

/** Refuses what isn't here; lists of such things are answered, because they truly are empty. */
export function unavailableRoutes(app: App): void {
  for (const [sentence, addresses] of services) {
    for (const address of addresses) {
      // "POST /video-editor/fx/embed" gives the method POST and the rest as the url. Each address
      // needs exactly one space between the two; the defaults only satisfy the type checker.
      const [method = '', url = ''] = address.split(' ')
      app.route({
        method,
        url,
        handler: () => {
          // The code is the same for all of these services, so a client can recognise the case
          // without reading the sentence.
          throw new Refusal(501, sentence, { code: 'not_available_locally' })
        },
      })
    }
  }
  // Turns the table round, from address to sentence. The keys keep the method and placeholders
  // such as ":id", so a lookup needs the pattern and not a real id. An address listed twice would
  // get the later sentence.
  const missing = Object.fromEntries(
    services.flatMap(([sentence, addresses]) => addresses.map(address => [address, sentence])),
  )
  app.get('/missing-services', () => ({ data: missing })) // so that screens can say it before any work is done
  // The same path refuses POST above; only reading the list is answered.
  app.get('/video-editor/render-jobs', () => ({ data: [] }))
  // The list is empty, so no id can exist: this is a plain 404 and not a missing service.
  app.get('/video-editor/render-jobs/:id', () => {
    throw new Refusal(404, 'There is no such cloud render.')
  })
  app.get('/video-editor/destinations', () => ({ data: [] }))
  app.get('/content/destinations', () => ({ data: [] }))
}
