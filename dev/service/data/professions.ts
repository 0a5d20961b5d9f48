/*
 * Turns a compact text table of professions into one flat list of records, once, when the module
 * is loaded. The table is keyed by group, and each of its lines holds an id and the terms for it.
 * While a line is taken apart, its label is looked up in the app's own English texts under a key
 * built from the id, so the table carries no labels itself. Everything after that reads the
 * finished list, whose records are shared by all who import it: a change to one would show
 * everywhere.
 */
import { findText } from '../../../app/shared/texts';
import { MURVO_I18N } from '../../../app/texts';

/**
 * One line of the table in parsed form. Id, group and terms are cut straight from the table, while
 * the label comes from the app's texts. The group is repeated on each record because the finished
 * list is flat and keeps no other trace of where a group begins or ends.
 */
export interface Profession {
  /**
   * The part of the line before the colon, such as "doctor". It also decides which label is looked
   * up, so renaming an id here changes the text key as well. Nothing checks that ids differ: two
   * lines with the same id would give two records with the same label.
   */
  id: string;
  /**
   * English whatever language the app is used in, since the lookup below is fixed to 'en'. It is
   * read once at load and kept as a plain string.
   */
  label: string;
  /**
   * The key of the table under which the line stands, such as "law_money". It is a separate set of
   * names from the ids: "beauty" is both a group and a profession within it, so the two must not
   * be mixed in a lookup.
   */
  group: string;
  /**
   * In the order of the line, with case and inner spaces kept, as in "CT scan". The number is not
   * fixed: "developer" has twenty, "nurse" ten. Terms are not unique across professions: "ledger"
   * stands under both finance and crypto, so joining the terms of several professions can give
   * duplicates.
   */
  terms: string[];
}

/** A line a profession: its id, then words that a recogniser tends to get wrong. */
const PACKS: Record<string, string> = {
  health: `
doctor: anamnesis, auscultation, CT scan, differential diagnosis, ECG, hypertension, ibuprofen, metformin, MRI, tachycardia
nurse: blood pressure, cannula, catheter, discharge letter, drip, dressing change, handover, sats, triage, vital signs
dentist: abutment, amalgam, bitewing, caries, crown, endodontics, implant, molar, occlusion, periodontitis
pharmacist: amoxicillin, contraindication, dosage, generic, interaction, over the counter, paracetamol, prescription, suspension, tablet
vet: castration, deworming, euthanasia, feline, microchip, neutering, parvovirus, quarantine, rabies, sedation
psychologist: attachment, CBT, cognitive distortion, countertransference, EMDR, exposure therapy, panic attack, resilience, supervision, trigger
massage: deep tissue, fascia, kinesiology, lumbar, lymphatic drainage, myofascial release, physiotherapy, sciatica, trapezius, trigger point
nutrition: amino acid, BMI, calorie deficit, carbohydrate, fibre, glycaemic index, intolerance, macronutrient, omega-3, protein
paramedic: adrenaline, airway, cardiac arrest, CPR, defibrillator, first responder, Glasgow scale, oxygen mask, stretcher, tourniquet`,
  beauty: `
beauty: appointment, balayage, exfoliation, facial, keratin, patch test, peeling, serum, spa, waxing
nails: acrylic, base coat, cuticle, French manicure, gel polish, nail art, nail file, pedicure, shellac, top coat
barber: beard trim, clipper, fade, fringe, hot towel, pomade, razor, scissor cut, sideburns, undercut
makeup: brow lamination, concealer, contouring, eyeliner, foundation, highlighter, lash extension, mascara, palette, primer
tattoo: aftercare, blackwork, cartilage, flash sheet, linework, needle, piercing, septum, stencil, touch-up
cosmetology: botox, collagen, filler, hyaluronic acid, laser, mesotherapy, microneedling, niacinamide, retinol, SPF
fitness: barbell, burpee, cardio, deadlift, dumbbell, HIIT, kettlebell, plank, repetition, squat
yoga: asana, chakra, downward dog, mat, pilates, pranayama, sun salutation, vinyasa, warrior pose, yin`,
  law_money: `
lawyer: affidavit, arbitration, claimant, clause, counsel, damages, due diligence, injunction, liability, power of attorney
notary: apostille, attestation, certified copy, deed, heir, notarisation, probate, seal, testament, witness
finance: accrual, amortisation, balance sheet, cash flow, depreciation, EBITDA, invoice, ledger, payroll, VAT
audit: compliance, deduction, discrepancy, internal control, material misstatement, sampling, tax return, transfer pricing, withholding tax, working paper
banking: annuity, collateral, credit score, escrow, IBAN, interest rate, mortgage, overdraft, refinancing, SWIFT
insurance: actuary, beneficiary, claim, coverage, deductible, indemnity, policyholder, premium, reinsurance, underwriting
trader: bear market, bid, bond, dividend, ETF, hedge, leverage, long position, short selling, volatility
crypto: airdrop, blockchain, cold wallet, DeFi, Ethereum, gas fee, ledger, smart contract, stablecoin, staking
procurement: bidder, framework agreement, incoterms, lead time, purchase order, quotation, RFP, supplier, tender, volume discount`,
  it: `
developer: API, async, backend, commit, compiler, debugger, dependency, frontend, GitHub, JavaScript, JSON, merge request, middleware, Node.js, pull request, Python, refactoring, regex, repository, TypeScript
devops: Ansible, autoscaling, CI/CD, container, Docker, Grafana, Helm, Kubernetes, load balancer, Terraform
qa: acceptance criteria, bug report, edge case, end-to-end, flaky test, regression, severity, smoke test, test case, test plan
data: aggregation, BigQuery, dashboard, data lake, ETL, KPI, outlier, pandas, pivot table, SQL
infosec: brute force, CVE, encryption, exploit, firewall, OWASP, penetration test, phishing, ransomware, zero-day
ai: backpropagation, embedding, fine-tuning, GPU, gradient, hyperparameter, inference, neural network, overfitting, transformer
product: backlog, epic, Jira, milestone, OKR, retrospective, roadmap, scrum, sprint, stakeholder
gamedev: collider, frame rate, game loop, hitbox, level design, mesh, shader, sprite, Unity, Unreal Engine
esports: bracket, cooldown, esports, matchmaking, MVP, overlay, ping, ranked, scrim, Twitch`,
  business: `
marketer: A/B test, brand awareness, call to action, campaign, churn, conversion rate, funnel, landing page, lead, target audience
smm: carousel, engagement, feed, hashtag, influencer, Instagram, reach, reel, story, TikTok
seo: anchor text, backlink, canonical, crawl, Google Search Console, index, keyword, meta description, SERP, sitemap
sales: cold call, CRM, deal, discount, follow-up, objection, pipeline, prospect, quota, upsell
ecommerce: Amazon, basket, checkout, dropshipping, fulfilment, listing, marketplace, refund, Shopify, SKU
hr: appraisal, benefits, candidate, headhunter, job offer, onboarding, payroll, probation, reference, resignation
support: callback, customer satisfaction, escalation, first response, helpdesk, refund, SLA, ticket, troubleshooting, Zendesk
startup: accelerator, angel investor, burn rate, cap table, MVP, pitch deck, pivot, runway, seed round, venture capital
coach: accountability, breakthrough, coaching session, deliverable, facilitation, goal setting, mindset, retainer, workshop, workbook
realtor: appraisal, closing, commission, down payment, escrow, floor plan, listing, open house, square footage, tenant`,
  build: `
engineer: AutoCAD, bearing, blueprint, CNC, hydraulic, machining, prototype, shaft, tolerance, torque
builder: brickwork, concrete, formwork, foundation, gravel, insulation, load-bearing wall, mortar, rebar, scaffolding
electrician: ampere, breaker, conduit, earthing, fuse box, junction box, live wire, multimeter, socket, voltage
plumber: ballcock, boiler, drain, elbow joint, gasket, pipe wrench, siphon, stopcock, valve, water heater
carpenter: chisel, dovetail, hinge, joinery, MDF, oak, plywood, router, sandpaper, veneer
welder: angle grinder, arc welding, electrode, flux, MIG, plasma cutter, seam, shielding gas, stainless steel, TIG
painter: emulsion, filler, masking tape, matt finish, plaster, primer, roller, sanding, undercoat, wallpaper
hvac: air conditioner, compressor, condenser, duct, heat pump, humidity, radiator, refrigerant, thermostat, ventilation
architect: atrium, cantilever, elevation, facade, floor plan, Revit, rendering, section, staircase, zoning
landscape: compost, decking, hedge, irrigation, lawn, mulch, paving, perennial, pruning, turf
energy: drilling, grid, kilowatt hour, natural gas, pipeline, refinery, solar panel, substation, turbine, well head`,
  transport: `
driver: detour, fare, GPS, lane, meter, pick-up, roundabout, shift, toll, traffic jam
truck: axle, bill of lading, cargo, dispatcher, freight, haulage, pallet, tachograph, trailer, weighbridge
courier: collection point, delivery window, doorstep, parcel, postcode, proof of delivery, route, scanner, signature, tracking number
logistics: consignee, container, customs clearance, distribution centre, freight forwarder, incoterms, last mile, manifest, shipment, supply chain
warehouse: barcode, dispatch, forklift, inventory, loading dock, pallet jack, picking list, rack, stocktaking, surplus
customs: carnet, certificate of origin, clearance, declaration, duty, embargo, HS code, import licence, quota, tariff
pilot: airspace, altitude, approach, ATC, clearance, crosswind, flight plan, holding pattern, runway, turbulence
automech: alternator, brake pad, camshaft, carburettor, clutch, gearbox, oil filter, spark plug, suspension, timing belt`,
  food: `
farmer: combine harvester, crop rotation, fertiliser, greenhouse, harvest, irrigation, livestock, pesticide, silage, tractor
chef: al dente, béchamel, blanch, julienne, mise en place, reduction, sauté, sous vide, stock, zest
baker: baguette, brioche, croissant, dough, ganache, meringue, proofing, puff pastry, sourdough, yeast
barista: americano, arabica, cappuccino, cold brew, crema, espresso, flat white, latte art, macchiato, portafilter
waiter: allergen, bill, buffet, course, cutlery, dessert menu, place setting, reservation, table service, tip
bartender: bitters, cocktail, garnish, highball, jigger, liqueur, mojito, muddler, shaker, vermouth`,
  home: `
hotel: check-in, concierge, double room, front desk, half board, housekeeping, lobby, minibar, room service, suite
travel: all-inclusive, boarding pass, booking, excursion, itinerary, layover, passport, transfer, travel insurance, visa
events: banquet, bouquet, catering, ceremony, dress code, guest list, master of ceremonies, rehearsal, RSVP, venue
retail: cash register, clearance sale, discount, loyalty card, mannequin, receipt, shelf, shoplifting, stockroom, window display
cleaning: bleach, deep clean, descaler, detergent, disinfectant, microfibre cloth, mop, squeegee, stain remover, vacuum cleaner
security: access control, alarm, badge, CCTV, evacuation, incident report, intruder, night shift, patrol, perimeter
petcare: clipper, dog walker, flea treatment, grooming, kennel, leash, litter box, poodle, puppy, vaccination
childcare: babysitter, bedtime, bottle, diaper, nap, playground, pushchair, snack, toddler, tantrum
florist: arrangement, bouquet, carnation, eucalyptus, gypsophila, hydrangea, lily, peony, ranunculus, wreath
tailor: alteration, buttonhole, chiffon, dart, fitting, hem, lining, pattern, seam allowance, zipper
jeweler: bezel, carat, clasp, engraving, gemstone, movement, pendant, sapphire, setting, white gold`,
  media: `
designer: bleed, Figma, grid, kerning, logo, mock-up, Pantone, sans serif, typography, vector
photographer: aperture, bokeh, depth of field, exposure, ISO, Lightroom, RAW, shutter speed, tripod, white balance
video: B-roll, colour grading, cut, DaVinci Resolve, footage, frame rate, jump cut, Premiere Pro, storyboard, voice-over
animation: armature, Blender, easing, keyframe, motion capture, polygon, rendering, rigging, texture, timeline
artist: acrylic, canvas, charcoal, commission, easel, exhibition, gouache, illustration, palette, watercolour
music: arpeggio, chord, compressor, EQ, equaliser, MIDI, mixing, reverb, synthesiser, tempo
podcast: broadcast, episode, intro, jingle, microphone, pop filter, RSS, show notes, transcript, waveform
writer: byline, copywriting, deadline, draft, ghostwriter, headline, manuscript, plot, proofreading, synopsis
journalist: anonymous source, breaking news, correspondent, editorial, embargo, fact check, interview, press release, quote, scoop
blogger: affiliate link, collaboration, content plan, monetisation, newsletter, niche, Patreon, subscriber, thumbnail, YouTube
dance: arabesque, ballet, choreography, pas de deux, pirouette, pointe, rehearsal, salsa, tango, warm-up
actor: audition, backstage, casting, cue, curtain call, improvisation, monologue, prop, script, understudy`,
  learning: `
teacher: assessment, curriculum, differentiation, grade, homework, lesson plan, parents' evening, recess, syllabus, worksheet
tutor: algebra, essay, exam board, flashcard, IELTS, mock exam, past paper, revision, SAT, vocabulary
scientist: abstract, citation, control group, hypothesis, in vitro, peer review, p-value, preprint, replication, standard deviation
translator: back translation, CAT tool, consecutive, false friend, glossary, interpreter, localisation, simultaneous, source text, subtitle`,
  civic: `
government: amendment, bylaw, civil servant, committee, council, decree, ministry, ordinance, policy paper, referendum
socialwork: care plan, case file, caseworker, foster care, guardian, home visit, referral, safeguarding, shelter, welfare
ngo: advocacy, beneficiary, charity, donor, fundraising, grant, humanitarian, non-profit, outreach, volunteer`,
};

/**
 * Builds the text key from the id by raising its first letter only: "doctor" gives "wdProfDoctor"
 * and "socialwork" gives "wdProfSocialwork", with no capital inside. A new line in the table
 * therefore goes with a text under exactly that key. This constant has to stand above the list
 * below, which calls it while the module is still loading; moved underneath, it would not be
 * initialised yet and the import would throw.
 */
const label = (id: string) => findText(MURVO_I18N, 'en', `wdProf${id.charAt(0).toUpperCase()}${id.slice(1)}`);

/**
 * Goes through the groups in the order they are written and flattens their lines by one level, so
 * professions of a group stay next to each other. The nine of "health" take the places 0 to 8, and
 * "beauty" opens the next group at place 9. The trim removes the line break after each opening
 * backtick; without it every group would start with a record whose id is empty. It works on the
 * whole block, not on single lines, so an indented line would carry its spaces into the id and
 * from there into the text key.
 */
export const PROFESSIONS: Profession[] = Object.entries(PACKS).flatMap(([group, lines]) =>
  lines
    .trim()
    .split('\n')
    .map((line) => {
      // Parts the id from its terms at a colon followed by a space. Only the first two pieces are
      // kept, so a term that contained the same pair of characters would cut off the rest of the
      // line. A line without the colon would become an id as a whole, with no words. The defaults
      // satisfy the type checker, which may treat an indexed piece as possibly undefined; the
      // first piece of a split by this text is always there.
      const [id = '', words = ''] = line.split(': ');
      // Terms are parted at a comma followed by a space, so a term can hold spaces, slashes, dots
      // or an apostrophe, as "CI/CD", "Node.js" and "parents' evening" do, but not that pair.
      // "nurse: blood pressure, cannula" would give the id "nurse" and two terms. A comma without
      // the space would leave two terms joined as one. Empty words would give a list with one
      // empty string, not an empty list, so a profession needs at least one term.
      return { id, label: label(id), group, terms: words.split(', ') };
    }),
);
