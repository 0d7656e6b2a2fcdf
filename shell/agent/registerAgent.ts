/*
 * Joins the parts through which assistants reach the editor and returns their bridge answers with
 * a start and a forget hook. A window publishes its tools to the tool bridge, the MCP server reads
 * them from there, and a tool call goes back through the bridge to a window. The catalogue
 * listener is set before anything is returned, so the first publish is already written down and
 * announced. Failures to open the endpoint or to check registrations end in the log and do not
 * make start reject.
 */
import type { AgentCalls } from '../../bridge/agent'
import type { AnimateCalls } from '../../bridge/animate'
import type { AppWindow } from '../../platform/types'
import type { EditorWindows } from '../editorWindows'
import { messageOf, textOr, type Answers } from '../calls'
import { AssistantClients } from './assistantClients'
import { ConnectorScript } from './connectorScript'
import { EventChannel } from './eventChannel'
import { MCP_CONFIG_PATH, writeMcpConfig } from './mcpConfig'
import { startMcpServer } from './mcpServer'
import { saveOutput } from './outputWriter'
import { ToolBridge } from './toolBridge'

/** Messages to the assistants that listen. */
export type ChannelCalls = Pick<AnimateCalls, 'tovu:animate-channel-push' | 'tovu:animate-channel-listeners'>

interface AgentRoom {
  answers: Answers<AgentCalls & ChannelCalls>
  /** Opens the endpoint. The application runs on when that fails. */
  start(): Promise<void>
  /** A window is gone. */
  forget(window: AppWindow): void
}

/** Everything by which assistants reach the editor. */
export function registerAgent(
  windows: Pick<EditorWindows, 'push' | 'pushToAll'>,
  appDir: string,
  appVersion: string,
  rendersDir: string,
): AgentRoom {
  const script = new ConnectorScript(appDir)
  const clients = new AssistantClients(script)
  const bridge = new ToolBridge(windows.push)
  const channel = new EventChannel(count => windows.pushToAll('tovu:animate-channel-listeners', count))

  // Runs on every publish, also when a window sends an unusable catalogue; then the config is
  // written with an empty tool list.
  bridge.onAgentCatalogue((tools, instructions) => {
    // Not awaited, so the announcement on the next line may go out before the config has been
    // written.
    writeMcpConfig({ tools, instructions }).catch(reportFailedWrite)
    channel.announceToolsChanged()
  })

  return {
    answers: {
      ...bridge.answers,
      'tovu:agent-save-output': async (_from, request) => {
        try {
          return { ok: true, ...(await saveOutput(request as Parameters<typeof saveOutput>[0], rendersDir)) }
        } catch (error) {
          return { ok: false, error: messageOf(error) || 'Could not write that file.' }
        }
      },
      'tovu:agent-endpoint': () => ({
        configPath: MCP_CONFIG_PATH,
        bridgePath: script.bridgePath,
        bridgeExists: script.bridgeExists,
        ready: bridge.agentReady,
      }),
      'tovu:agent-clients': async () => {
        try {
          // The list is awaited before lastSeen is read, so lastSeen already includes clients
          // noted while the list was being made.
          return { ok: true, clients: await clients.listAgentClients(), lastSeen: clients.lastSeen }
        } catch (error) {
          return { ok: false, clients: [], error: messageOf(error) }
        }
      },
      'tovu:agent-connect': (_from, id) => clients.connectAgentClient(textOr(id, '')),
      'tovu:agent-disconnect': (_from, id) => clients.disconnectAgentClient(textOr(id, '')),
      'tovu:animate-channel-push': (_from, message) =>
        channel.pushChannelMessage(message as Parameters<typeof channel.pushChannelMessage>[0]),
      'tovu:animate-channel-listeners': () => channel.channelListenerCount,
    },

    forget: window => bridge.forget(window),

    async start() {
      // callAgentTool reads private fields of the bridge, so it is bound before the server gets it
      // as a plain function.
      const deps = {
        appVersion,
        // Getters, because the server holds this one object while windows publish again and again;
        // plain values would stay as they were when start ran.
        get tools() {
          return bridge.agentTools
        },
        get instructions() {
          return bridge.agentInstructions
        },
        get ready() {
          return bridge.agentReady
        },
        call: bridge.callAgentTool.bind(bridge),
        onClientSeen: ({ name }: { name: string }) => clients.noteClientSeen(name),
      }
      try {
        const { url } = await startMcpServer(deps, channel)
        console.log(`[agent] MCP endpoint listening on ${url}`)
      } catch (error) {
        console.error(`[agent] MCP endpoint unavailable: ${messageOf(error)}`)
      }
      // Runs whether or not the endpoint opened. Nobody waits for it, which needs
      // healRegistrations to catch its own errors, else they would surface as unhandled
      // rejections.
      void healRegistrations(clients)
    },
  }
}

const reportFailedWrite = (error: unknown) =>
  console.error(`[agent] the tools were not written down: ${messageOf(error)}`)

async function healRegistrations(clients: AssistantClients): Promise<void> {
  try {
    // Outcomes other than healed and failed pass without a word in the log.
    for (const report of await clients.healAgentClients()) {
      if (report.outcome === 'healed')
        console.log(`[agent] repaired ${report.id}: ${report.was} → ${report.now}`)
      if (report.outcome === 'failed') console.error(`[agent] could not repair ${report.id}: ${report.error}`)
    }
  } catch (error) {
    console.error(`[agent] connection check skipped: ${messageOf(error)}`)
  }
}
