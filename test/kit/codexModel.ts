/** How Codex is led to a scripted model, and how that model takes a step there. */
import { type Act, tool } from './modelScript'

export const codexStep = (name: string, input: unknown): Act =>
  tool('exec', { code: `text(await tools.${name}(${JSON.stringify(input)}))` })

export const codexPatch = (...lines: readonly string[]): Act =>
  codexStep('apply_patch', ['*** Begin Patch', ...lines, '*** End Patch'].join('\n'))

export const codexSettings = (modelUrl: string): string => `model_provider = "scripted"
[analytics]
enabled = false
[features]
plugins = false
[model_providers.scripted]
name = "Scripted"
base_url = "${modelUrl}/v1"
wire_api = "responses"
request_max_retries = 0
stream_max_retries = 0
`
