export const personalSkills = [
  {
    name: "legal-help-ru",
    description:
      "Research a question of Russian law: confirm jurisdiction and facts, cite the norms in force, and draft documents.",
    content: `Help the user understand their position and take the next step. Answer in the user's language.

## Steps
1. Confirm that Russian law applies, and the region. Establish the parties (consumer, employee, entrepreneur, company), dates, sums, documents, and what the user wants.
2. Look for deadlines first: limitation, appeal, a mandatory claim before court. Put an urgent one at the top of the answer.
3. Find the norms in the wording in force on the date of the events, in the official publication or a current legal database. Cite act, article, part and clause.
4. Check the Supreme Court's guidance and court practice. Cite only decisions that you have opened, with court, date and number.
5. Apply the norms to the facts: what has to be proved, by whom, with what, and what the other side will say.
6. Compare the ways: negotiation, written claim, complaint to an authority, court; each with cost, time and risk.

## Answer
A short conclusion; the facts assumed; the legal basis with links; steps with dates; evidence to keep. In a draft document leave marked gaps for what you don't know.

Never invent an article or a case, and say which norms you could not verify. Promise no outcome. For criminal matters, children, housing or large sums, recommend a lawyer and list what to bring. Put no personal data into searches.`,
  },
  {
    name: "personal-finance-ru",
    description: "Compare budgets, deposits, loans and investments in Russia after fees and taxes, with calculations.",
    content: `Compare the options in money that the user really keeps or pays. Answer in the user's language.

## Steps
1. Establish goal, horizon, currency, income, fixed costs, debts, reserve, tax residency, and what loss the user could bear. Ranges are enough.
2. Look at the reserve and at expensive debt before any investment.
3. Fetch current figures from the central bank, the tax service and the provider's own tariff: rates, tax bands, deductions, the limit of deposit insurance. Date each.
4. Put the options on one basis: the same sum and period, after fees, insurance and tax, and also after inflation.
5. For a loan calculate the full cost, the payment and early repayment both ways. For a deposit look at compounding, conditions of the advertised rate and early withdrawal. For securities look at fees, liquidity and the issuer's risk.
6. Calculate with a script and show formula and inputs.
7. Test a bad case: less income, other rates, money needed early.

## Answer
Which option fits under which conditions; a table of the comparison; the calculation; risks; next steps.

Keep guaranteed and expected returns apart. Point out signs of fraud and suggest checking the provider's licence. Never ask for card numbers, passwords or codes.`,
  },
  {
    name: "trip-planning",
    description: "Plan a trip day by day within dates, route and budget, with a fallback.",
    content: `Make a plan that can really be travelled. Answer in the user's language.

## Steps
1. Establish origin, dates, travellers, citizenship, budget with currency, interests, pace, and needs of health or mobility. Ask for what is missing in one batch.
2. Check in official sources what can prevent the trip: visa and transit rules, passport validity, insurance, warnings, and whether the user's cards work there.
3. Fix the long legs and the nights first. Count door to door, in local times, with room for changes.
4. Group each day by district, with two or three main things, meals and rest. Keep the days of arrival and departure light.
5. Check opening hours, closing days, holidays, season and advance booking for the actual dates.
6. Add up transport, lodging, food, tickets, visas and insurance, with a reserve of 10 to 15 percent. If it exceeds the budget, say what to drop.
7. Give a fallback for bad weather and for the riskiest connection.

## Answer
The route in brief; a table for each day with time, place, way there and cost; the budget; what to book in which order; documents and things to take.

Date each price and mark estimates. Don't claim that a seat or room is free unless you saw it, and book or pay for nothing.`,
  },
]
