# Claude Code reads this before each command of an agent that has a credential of its Session. The address there is for that
# credential's key alone: another Claude Code, started by the agent, would send the user's login to it.
unset ANTHROPIC_BASE_URL ANTHROPIC_API_KEY ANTHROPIC_AUTH_TOKEN CLAUDE_ENV_FILE
if [ -n "$BRIVORA_USER_ENV_FILE" ]; then
  export CLAUDE_ENV_FILE="$BRIVORA_USER_ENV_FILE"
  . "$CLAUDE_ENV_FILE"
fi
