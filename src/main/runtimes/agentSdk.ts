/** The agent SDK, which runs Claude Code. It takes a while to load, which the app's start is spared. */
export const agentSdk = () => import('@anthropic-ai/claude-agent-sdk')
