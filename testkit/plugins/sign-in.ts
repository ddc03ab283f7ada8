// Signs in to "planet" with an account name and a code that the user pastes: the name backwards.
export default {
  id: "sign-in",
  server: async () => ({
    auth: {
      provider: "planet",
      methods: [
        {
          type: "oauth",
          label: "Planet account",
          prompts: [
            {
              type: "text",
              key: "name",
              message: "Your account",
              validate: (input: string) => (/\s/.test(input) ? "No blanks, please" : undefined),
            },
            {
              type: "select",
              key: "region",
              message: "Region",
              options: [{ label: "North", value: "north" }],
              when: { key: "name", op: "neq", value: "" },
            },
          ],
          authorize: async ({ name = "", region = "" }: Record<string, string> = {}) => ({
            url: "https://planet.example/sign-in",
            method: "code",
            instructions: "Paste the code",
            callback: async (code: string) =>
              code === Array.from(name).toReversed().join("")
                ? { type: "success", provider: "elsewhere", access: code, refresh: "r", expires: 1, accountId: region }
                : { type: "failed" },
          }),
        },
        { type: "api", label: "Key" },
      ],
    },
  }),
}
