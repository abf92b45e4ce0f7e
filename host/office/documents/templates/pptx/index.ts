import { academic } from "./academic.ts";
import { boldPitch } from "./bold-pitch.ts";
import { idea } from "./idea.ts";
import { financialReview, productRoadmap, quarterlyReview, strategy } from "./leadership-decks.ts";
import { investorUpdate, marketingPlan, pitchDeck, salesProposal } from "./outward-decks.ts";
import {
  allHands,
  onboarding,
  projectKickoff,
  retrospective,
  training,
  update,
} from "./team-decks.ts";

/** In the order in which they are listed. */
export const pptxTemplates = {
  presentation_academic: academic,
  presentation_idea: idea,
  presentation_pitch: boldPitch,
  presentation_update: update,
  presentation_training: training,
  pitch_deck: pitchDeck,
  sales_proposal: salesProposal,
  investor_update: investorUpdate,
  product_roadmap: productRoadmap,
  strategy_deck: strategy,
  quarterly_review: quarterlyReview,
  financial_review: financialReview,
  all_hands: allHands,
  onboarding_deck: onboarding,
  project_kickoff: projectKickoff,
  retrospective,
  marketing_plan: marketingPlan,
};
