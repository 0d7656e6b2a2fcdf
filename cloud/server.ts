import cors from '@fastify/cors'
import multipart from '@fastify/multipart'
import fastify from 'fastify'
import { chmodSync, mkdirSync } from 'node:fs'
import type { AddressInfo, Socket } from 'node:net'
import { join } from 'node:path'
import { forAccounts, forMembers } from './access'
import { accountRoutes } from './accounts/account'
import { type MachineOwner, machineOwner, signInOwner } from './accounts/owner'
import { signInRoutes } from './accounts/signIn'
import { twoFactorRoutes } from './accounts/twoFactor'
import { workspaceRoutes } from './accounts/workspaces'
import type { Cloud } from './cloud'
import type { Database } from './database'
import { Blobs } from './files/blobs'
import { Channels } from './channels'
import { downloadRoutes } from './files/downloads'
import { exportRoutes } from './files/exportRoutes'
import { fileRoutes } from './files/fileRoutes'
import { folderRoutes } from './files/folderRoutes'
import { largeUploadRoutes, uploadPartRoutes } from './files/largeUploads'
import { FinishedWork } from './finishedWork'
import { keepCopies, keepTidy } from './housekeeping'
import { Ffmpeg } from './media/ffmpeg'
import { musicRoutes } from './media/musicRoutes'
import { noticeOf } from './notice'
import { openDatabase } from './openDatabase'
import { watchConnections } from './openConnections'
import { Outbox } from './outbox'
import { projectRoutes } from './projects/projectRoutes'
import { mayHear, realtimeRoutes } from './realtime'
import { answerError, Refusal } from './refusal'
import { randomToken, Signer } from './secrets'
import type { App } from './shapes'
import { captionRoutes } from './speech/captionRoutes'
import { cleanUpRoutes } from './speech/cleanUpRoutes'
import { voiceRoutes } from './speech/voices/voiceRoutes'
import { templateRoutes } from './templates/templateRoutes'
import { unavailableRoutes } from './unavailable'
import { compileOnFirstUse } from './validateLater'

export interface CloudOptions {
  /** Everything is kept here; made when missing. */
  dataFolder: string
  /** Where it is reached; 0 takes any free port. */
  port: number
  /** Whoever started this cloud listens there and hands each connection to `serve`. */
  isListenedFor?: boolean
  /** Allowance of each new workspace in GiB, default 100. */
  quotaGb?: number
  /** FFmpeg to run; default the one on the PATH. */
  ffmpeg?: string
  listeningThread?: string
  voiceThread?: string
  previewThread?: string
  /** Asks whoever started this cloud for the path of a file of this device. */
  localFile?: Cloud['localFile']
  now?: () => number
  /** Shows what a person at the terminal should read, such as codes in place of mail. */
  print?: (line: string) => void
}

interface RunningCloud {
  baseUrl: string
  /** For the launcher alone: who owns this machine, and their sign-in while no password is set. */
  owner(): MachineOwner
  signInOwner(): ReturnType<typeof signInOwner>
  /** Takes a connection that was accepted elsewhere. */
  serve(connection: Socket): void
  close(): Promise<void>
}

const apiPath = '/api/v1'
const pageOrigin = 'http://app.localhost'
const readableHeaders = [
  'ETag',
  'Content-Length',
  'Content-Range',
  'Accept-Ranges',
  'x-tovu-api-version',
  'x-tovu-app-min',
  'x-tovu-app-latest',
]

export async function startCloud(options: CloudOptions): Promise<RunningCloud> {
  const cloud = openCloud(options)
  const app = await buildServer(cloud)
  const endConnections = watchConnections(app.server)
  const port = await (options.isListenedFor ? beListenedFor : listen)(app, options.port)
  cloud.baseUrl = `http://localhost:${port}${apiPath}`
  const stopTidying = keepTidy(cloud)
  const endCopies = keepCopies(cloud, databaseIn(options.dataFolder))
  const close = async () => {
    cloud.isClosing = true
    stopTidying()
    cloud.channels.close()
    const closed = app.close()
    await endConnections()
    await closed
    await endCopies()
    cloud.db.close()
  }
  return {
    baseUrl: cloud.baseUrl,
    owner: () => machineOwner(cloud),
    signInOwner: () => signInOwner(cloud),
    serve(connection) {
      if (cloud.isClosing) connection.destroy()
      else app.server.emit('connection', connection.setNoDelay())
    },
    close,
  }
}

async function listen(app: App, port: number): Promise<number> {
  await app.listen({ port, host: 'localhost' })
  return (app.server.address() as AddressInfo).port
}

/** Node ends idle and stalled connections only where it was told that the server listens. */
async function beListenedFor(app: App, port: number): Promise<number> {
  await app.ready()
  app.server.emit('listening')
  return port
}

const databaseIn = (dataFolder: string) => join(dataFolder, 'cloud.db')

function openCloud(options: CloudOptions): Cloud {
  const { dataFolder, quotaGb = 100, ffmpeg = 'ffmpeg', now = Date.now, print = console.error } = options
  mkdirSync(dataFolder, { recursive: true, mode: 0o700 })
  chmodSync(dataFolder, 0o700)
  const { db, damage } = openDatabase(databaseIn(dataFolder), now)
  const notice = damage && noticeOf(damage)
  if (notice) print(notice.message)
  const cloud: Cloud = {
    db,
    blobs: new Blobs(join(dataFolder, 'files')),
    outbox: new Outbox(join(dataFolder, 'outbox'), print),
    channels: new Channels((sessionId, channel) => mayHear(cloud, sessionId, channel)),
    ffmpeg: new Ffmpeg(ffmpeg),
    finishedWork: new FinishedWork(db, now),
    signer: new Signer(signingKey(db)),
    notice,
    quotaBytes: Math.round(quotaGb * 1024 ** 3),
    baseUrl: '',
    listeningThread: options.listeningThread,
    voiceThread: options.voiceThread,
    previewThread: options.previewThread,
    localFile: options.localFile ?? (() => Promise.resolve(null)),
    isClosing: false,
    print,
    now,
  }
  return cloud
}

function signingKey(db: Database): string {
  db.run(`INSERT OR IGNORE INTO settings VALUES ('signingKey', ?)`, randomToken())
  const row = db.get<{ value: string }>(`SELECT value FROM settings WHERE name = 'signingKey'`)
  if (!row) throw new Error('The signing key could not be kept.')
  return row.value
}

async function buildServer(cloud: Cloud): Promise<App> {
  const app: App = fastify({
    routerOptions: { maxParamLength: 500 },
    ajv: {
      // Our own schemas need no judge, whose rules would be compiled with the first request.
      customOptions: {
        coerceTypes: false,
        removeAdditional: false,
        useDefaults: false,
        validateSchema: false,
      },
      onCreate: ajv => compileOnFirstUse(ajv as Parameters<typeof compileOnFirstUse>[0]),
    },
    // No route describes its answers, so the usual one, slow to load, has nothing to do.
    schemaController: { compilersFactory: { buildSerializer: () => () => JSON.stringify } },
  })
  app.setErrorHandler(answerError)
  // A web page can point a name of its own at this computer, and would then pass for the application.
  app.addHook('onRequest', ({ headers }, _reply, done) => {
    const { host } = new URL(cloud.baseUrl)
    const isOwn = headers.host === host || headers.host === `events.${host}`
    done(isOwn ? undefined : new Refusal(403, 'The local cloud has no such name.'))
  })
  app.setNotFoundHandler(request => {
    throw new Refusal(404, `The local cloud has no address ${request.method} ${request.url.split('?')[0]}.`)
  })
  await app.register(cors, {
    origin: pageOrigin,
    credentials: true,
    methods: ['GET', 'HEAD', 'POST', 'PUT', 'PATCH', 'DELETE'],
    exposedHeaders: readableHeaders,
    maxAge: 7200,
  })
  await app.register(multipart, { throwFileSizeLimit: false }) // told by the file itself
  app.addHook('onRequest', (_request, reply, done) => {
    void reply.header('x-tovu-api-version', '1')
    void reply.header('cache-control', 'no-store') // unless a route knows better; the browser would keep projects
    done()
  })

  // At the end, requests under way are answered, and their connections don't linger for more.
  app.addHook('onResponse', (request, _reply, done) => {
    if (cloud.isClosing) request.socket.destroySoon()
    done()
  })

  realtimeRoutes(app, cloud)
  await app.register(
    (api: App, _options, done) => {
      signInRoutes(api, cloud)
      downloadRoutes(api, cloud)
      void api.register((inner: App, _inner, ready) => {
        uploadPartRoutes(inner, cloud)
        ready()
      })
      api.get('/app/banner', () => ({ data: cloud.notice }))
      // Release notes come from the maker; here there never are any.
      api.get('/app/releases/check', () => ({ data: { releaseNotes: null } }))

      forAccounts(api, cloud, own => {
        accountRoutes(own, cloud)
        twoFactorRoutes(own, cloud)
        workspaceRoutes(own, cloud)
      })
      forMembers(api, cloud, workspace => {
        fileRoutes(workspace, cloud)
        folderRoutes(workspace, cloud)
        largeUploadRoutes(workspace, cloud)
        exportRoutes(workspace, cloud)
        musicRoutes(workspace, cloud)
        unavailableRoutes(workspace)
        void workspace.register(
          (editor: App, _editor, ready) => {
            projectRoutes(editor, cloud)
            captionRoutes(editor, cloud)
            voiceRoutes(editor, cloud)
            cleanUpRoutes(editor, cloud)
            templateRoutes(editor, cloud)
            ready()
          },
          { prefix: '/video-editor' },
        )
      })
      done()
    },
    { prefix: apiPath },
  )
  return app
}
